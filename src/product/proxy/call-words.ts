import { cutText, fieldsOf, isRecord, listOf, nonEmptyOr, textOr } from '../../shared/read-value.js'
import type { CatalogTool } from './shop-gate.js'

/** The method by which the app itself asks for them. */
export const DESCRIBE = 'wrenfield/describe'

/** A call of the shop's tools in the user's words. */
export interface CallWords {
  title: string
  /** By label. */
  known: [label: string, text: string][]
  /** Fields that the tool may ignore. */
  others: Record<string, unknown>
}

const MOST_IDS = 20_000
const LONGEST_NAME = 80
const LONGEST_LABEL = 20
const NAME = /^(name|title|subject|customer|customer_?name)$/i
const TIME = /^\d{4}-\d\d-\d\dT[\d:.]+(Z|[+-]\d\d:\d\d)$/
const ID = /(^|_)ids?$|Ids?$/
/** What needs no quotes in a list or an object. */
const PLAIN = /^[\w가-힣 .%-]+$/
/** They only tell the shop's server that the user has asked for it, or agreed. */
const PROOFS = ['explicit_user_request', 'user_request_quote', 'request_key', 'acknowledge_risks', 'confirm_activation']

/** The words of "list_customer_inquiries" or "segmentId", without their endings. */
const stemsOf = (name: string) =>
  name.split(/[^A-Za-z]+|(?=[A-Z])/).map((word) => word.toLowerCase().replace(/(ies|y|s)$/, ''))

const nameOf = (record: Record<string, unknown>) =>
  Object.entries(record)
    .flatMap(([key, value]) => (NAME.test(key) ? [cutText(value, LONGEST_NAME).replace(/\s+/g, ' ')] : []))
    .filter(Boolean)
    .join(' · ')

type Schema = Record<string, unknown>

/** A schema, and all that it refers to or chooses from. */
function schemasOf(schema: unknown, root: unknown): Schema[] {
  if (!isRecord(schema)) return []
  const { $ref, anyOf, oneOf, allOf } = schema
  const [start, ...path] = textOr($ref, '').split('/')
  const referred = start === '#' && path.reduce((at: unknown, key) => fieldsOf(at)[key], root)
  return [schema, ...[referred, anyOf, oneOf, allOf].flat().flatMap((other) => schemasOf(other, root))]
}

/** The beginning of a field's description: "최소 주문 금액" in "최소 주문 금액(원)". */
function labelOf(field: string, schemas: Schema[]) {
  const texts = schemas.map(({ title, description }) => nonEmptyOr(title, nonEmptyOr(description, '')))
  const label = (texts.find(Boolean) ?? '').split(/[.:(\n]/, 1)[0]!.trim()
  if (/[가-힣]/.test(label) && label.length <= LONGEST_LABEL) return label
  return field === 'id' ? '대상' : field
}

/** A number, a time as the shop's pages show it, or what a field's description calls a value: "percent(정률)". */
function valueText(value: unknown, schemas: Schema[]): string {
  if (value === null || value === '') return '없음'
  if (typeof value === 'number') return value.toLocaleString('ko-KR', { maximumFractionDigits: 20 })
  if (typeof value !== 'string') return String(value)
  if (TIME.test(value))
    return new Date(value).toLocaleString('ko-KR', {
      dateStyle: 'long',
      timeStyle: 'short',
      hourCycle: 'h23',
      timeZone: 'Asia/Seoul',
    })
  if (!/^\w+$/.test(value)) return value
  const descriptions = schemas.map(({ description }) => textOr(description, '')).join('\n')
  return new RegExp(`\\b${value}\\s*[=:(]\\s*([가-힣][가-힣 ]*)`).exec(descriptions)?.[1]?.trim() ?? value
}

/** Puts a call of the shop's tools into words, with the names that the shop's lists have given to things. */
export function createCallWords() {
  /** By list, the names by id. */
  const lists = new Map<string, Map<string, string>>()

  /** Numbers are only unique within one kind of thing, so a name counts only where one list can have given it. */
  function nameOfId(id: unknown, field: string, tool: string, tools: readonly CatalogTool[]) {
    const kind = stemsOf(field).slice(0, -1)
    // A tool's own id belongs to the thing in its name: "reply_to_customer_inquiry".
    const wanted = kind.length > 0 ? kind : stemsOf(tool.replace(/^[a-z]+_(to_)?/, ''))
    const found = tools.filter(({ name }) => {
      const [verb, ...listed] = stemsOf(name)
      return verb === 'list' && listed.slice(-wanted.length).join() === wanted.join()
    })
    return found.length === 1 ? lists.get(found[0]!.name)?.get(String(id)) : undefined
  }

  return {
    /** Called with what each tool returns. */
    note(tool: string, data: unknown) {
      const tables = (Array.isArray(data) ? [data] : Object.values(fieldsOf(data))).filter(Array.isArray)
      if (!tool.startsWith('list_') || tables.length !== 1) return
      const known = lists.get(tool) ?? new Map<string, string>()
      if (known.size > MOST_IDS) known.clear()
      for (const record of listOf(tables[0]).filter(isRecord)) known.set(String(record.id), nameOf(record))
      lists.set(tool, known)
    },
    clear: () => lists.clear(),
    describe(
      { name, title = name, inputSchema }: CatalogTool,
      input: object,
      tools: readonly CatalogTool[],
    ): CallWords {
      const properties = inputSchema?.properties ?? {}

      /** `isPart`: in a list or an object, where no text of the agent's may look like another part. */
      function textOf(field: string, value: unknown, schemas: Schema[], isPart = true): string {
        if (Array.isArray(value)) {
          const items = schemas.flatMap((schema) => schemasOf(schema.items, inputSchema))
          const texts = value.map((item) => textOf(field, item, [...items, ...schemas], isPart || !ID.test(field)))
          return texts.map((text, index) => (Array.isArray(value[index]) ? `[${text}]` : text)).join(', ') || '없음'
        }
        if (isRecord(value)) {
          const parts = partsOf(value, schemas).map((part) => part.join(': '))
          return `(${parts.join(', ')})`
        }
        if (value !== null && ID.test(field)) {
          // What stands beside the number is never the agent's own.
          const number = /^[\w-]+$/.test(String(value)) ? String(value) : JSON.stringify(value)
          const known = isPart && /^ids?$/.test(field) ? undefined : nameOfId(value, field, name, tools)
          return known ? `${number} (${known})` : number
        }
        const text = valueText(value, schemas)
        return isPart && text === value && !PLAIN.test(text) ? JSON.stringify(text) : text
      }

      /** The fields of an object: first those that the tool knows, in its order. */
      function partsOf(value: object, schemas: Schema[], isPart = true): [label: string, text: string][] {
        const known = schemas.flatMap((schema) => Object.entries(fieldsOf(schema.properties)))
        const values = new Map(Object.entries(value))
        const fields = new Set([...known.map(([field]) => field), ...values.keys()])
        const parts = [...fields].flatMap((field) => {
          if (!values.has(field)) return []
          const meanings = known.filter(([key]) => key === field).map(([, schema]) => schemasOf(schema, inputSchema))
          const [label, other] = new Set(meanings.map((schemas) => labelOf(field, schemas)))
          // The name of a field that the tool doesn't know is the agent's own text.
          const shown = label === undefined ? JSON.stringify(field) : other === undefined ? label : field
          return [{ field, shown, text: textOf(field, values.get(field), meanings.flat(), isPart) }]
        })
        // Fields of one type can have its description.
        const isShared = (label: string) => parts.filter(({ shown }) => shown === label).length > 1
        return parts.map(({ field, shown, text }) => [isShared(shown) ? field : shown, text])
      }

      const fields = Object.entries(input)
      const isKnown = ([field]: [string, unknown]) => Object.hasOwn(properties, field)
      const asked = fields.filter((entry) => isKnown(entry) && !PROOFS.includes(entry[0]))
      return {
        title,
        known: partsOf(Object.fromEntries(asked), [{ properties }], false),
        others: Object.fromEntries(fields.filter((entry) => !isKnown(entry))),
      }
    },
  }
}

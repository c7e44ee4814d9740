import { cutText, fieldsOf, isRecord, listOf, nonEmptyOr } from '../../shared/read-value.js'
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

/** The beginning of a field's description: "최소 주문 금액" in "최소 주문 금액(원)". */
function labelOf(field: string, property: unknown) {
  const { title, description } = fieldsOf(property)
  const label = nonEmptyOr(title, nonEmptyOr(description, ''))
    .split(/[.:(\n]/, 1)[0]!
    .trim()
  if (/[가-힣]/.test(label) && label.length <= LONGEST_LABEL) return label
  return field === 'id' ? '대상' : field
}

/** A number, a time as the shop's pages show it, or what a field's description calls a value: "percent(정률)". */
function valueText(value: unknown, property: unknown): string {
  if (value === null || value === '') return '없음'
  if (typeof value === 'number') return value.toLocaleString('ko-KR', { maximumFractionDigits: 20 })
  if (typeof value !== 'string') return JSON.stringify(value)
  if (TIME.test(value))
    return new Date(value).toLocaleString('ko-KR', {
      dateStyle: 'long',
      timeStyle: 'short',
      hourCycle: 'h23',
      timeZone: 'Asia/Seoul',
    })
  if (!/^\w+$/.test(value)) return value
  const meaning = new RegExp(`\\b${value}\\s*[=:(]\\s*([가-힣][가-힣 ]*)`).exec(
    nonEmptyOr(fieldsOf(property).description, ''),
  )
  return meaning?.[1]?.trim() ?? value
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
      const values = new Map(Object.entries(input))
      const textOf = (field: string, value: unknown) => {
        if (value === null || !/(^|_)ids?$|Ids?$/.test(field)) return valueText(value, properties[field])
        const ids = (Array.isArray(value) ? value : [value]).map((id) => {
          const known = nameOfId(id, field, name, tools)
          // What stands beside the number is never the agent's own.
          const number = /^[\w-]+$/.test(String(id)) ? String(id) : JSON.stringify(id)
          return known ? `${number} (${known})` : number
        })
        return ids.join(', ') || valueText('', null)
      }
      const known = Object.keys(properties).filter((field) => values.has(field) && !PROOFS.includes(field))
      return {
        title,
        known: known.map((field) => [labelOf(field, properties[field]), textOf(field, values.get(field))]),
        others: Object.fromEntries([...values].filter(([field]) => !Object.hasOwn(properties, field))),
      }
    },
  }
}

import { cutText, fieldsOf, isRecord, nonEmptyOr } from '../../shared/read-value.js'
import type { CatalogTool } from './shop-gate.js'

/** The method by which the app itself asks for them. */
export const DESCRIBE = 'wrenfield/describe'

/** A call of the shop's tools in the user's words. */
export interface CallWords {
  title?: string
  fields: Record<string, { label?: string; text?: string }>
}

interface Known {
  /** The words around the record: the tool that returned it, and its list. */
  about: string[]
  name: string
}

const MOST_IDS = 20_000
const MOST_OF_ID = 20
const MOST_DEPTH = 5
const LONGEST_NAME = 80
const LONGEST_LABEL = 20
const NAME = /^(name|title|subject|customer|customer_?name)$/i
const TIME = /^\d{4}-\d\d-\d\dT[\d:.]+(Z|[+-]\d\d:\d\d)$/

/** The words of "list_customer_inquiries" or "segmentId", without their endings. */
const stemsOf = (name: string) =>
  name.split(/[^A-Za-z]+|(?=[A-Z])/).map((word) => word.toLowerCase().replace(/(ies|y|s)$/, ''))
/** The nouns among them. */
const wordsIn = (name: string) => stemsOf(name).filter((word) => word.length > 3)

/** "id", "segmentId", "coupon_ids" */
const isId = (field: string) => /(^|_)ids?$|Ids?$/.test(field)

const nameOf = (record: Record<string, unknown>) =>
  Object.entries(record)
    .flatMap(([key, value]) => (NAME.test(key) ? [cutText(value, LONGEST_NAME).replace(/\s+/g, ' ')] : []))
    .filter(Boolean)
    .join(' · ')

/** The beginning of a field's description: "최소 주문 금액" in "최소 주문 금액(원)". */
function labelOf(property: unknown) {
  const { title, description } = fieldsOf(property)
  const label = nonEmptyOr(title, nonEmptyOr(description, ''))
    .split(/[.:(\n]/, 1)[0]!
    .trim()
  return /[가-힣]/.test(label) && label.length <= LONGEST_LABEL ? label : undefined
}

/** A number, a time as the shop's pages show it, or what a field's description calls a value: "percent(정률)". */
function valueText(value: unknown, property: unknown) {
  if (typeof value === 'number') return value.toLocaleString('ko-KR')
  if (typeof value !== 'string') return undefined
  if (TIME.test(value))
    return new Date(value).toLocaleString('ko-KR', {
      dateStyle: 'long',
      timeStyle: 'short',
      hourCycle: 'h23',
      timeZone: 'Asia/Seoul',
    })
  if (!/^\w+$/.test(value)) return undefined
  const meaning = new RegExp(`\\b${value}\\s*[=:(]\\s*([가-힣][가-힣 ]*)`).exec(
    nonEmptyOr(fieldsOf(property).description, ''),
  )
  return meaning?.[1]?.trim()
}

/**
 * Remembers by which names the shop's tools have called things, so that a card can say which campaign is meant, and not
 * only its number.
 */
export function createCallWords() {
  /** By id. */
  const known = new Map<string, Known[]>()

  function note(value: unknown, about: string[], depth = 0) {
    if (depth > MOST_DEPTH) return
    if (Array.isArray(value)) for (const entry of value) note(entry, about, depth + 1)
    if (!isRecord(value)) return
    const name = nameOf(value)
    if (name && (typeof value.id === 'number' || typeof value.id === 'string')) {
      const others = known.get(String(value.id)) ?? []
      known.delete(String(value.id))
      known.set(
        String(value.id),
        [{ about, name }, ...others.filter((other) => other.name !== name)].slice(0, MOST_OF_ID),
      )
      if (known.size > MOST_IDS) known.delete(known.keys().next().value!)
    }
    for (const [key, inner] of Object.entries(value)) note(inner, [...about, ...wordsIn(key)], depth + 1)
  }

  /** Things of different kinds may have the same number. */
  function find(id: unknown, about: string[]) {
    const shared = ({ about: words }: Known) => about.filter((word) => words.includes(word)).length
    // A campaign's segment has the campaign's words around it, too, but not next to it.
    const isNext = ({ about: words }: Known) => Number(about.includes(words.at(-1) ?? ''))
    const [best] = [...(known.get(String(id)) ?? [])].sort(
      (one, other) => isNext(other) - isNext(one) || shared(other) - shared(one),
    )
    return best && shared(best) > 0 ? best.name : undefined
  }

  function nameOfIds(field: string, value: unknown, tool: string) {
    if (!isId(field)) return undefined
    // Without the tool's verb, which says nothing of the thing.
    const about = wordsIn(field).length > 0 ? wordsIn(field) : wordsIn(tool.replace(/^[a-z]+_/, ''))
    const names = (Array.isArray(value) ? value : [value]).map((id) => find(id, about))
    return names.length > 0 && names.every((name) => name !== undefined) ? names.join(', ') : undefined
  }

  return {
    note: (tool: string, data: unknown) => note(data, wordsIn(tool)),
    clear: () => known.clear(),
    /** The shop's lists that hold the names of ids which no tool has returned yet. */
    missingLists({ name: tool }: CatalogTool, values: Record<string, unknown>, tools: readonly CatalogTool[]) {
      return Object.entries(values).flatMap(([field, value]) => {
        if (!isId(field) || !value || nameOfIds(field, value, tool)) return []
        const said = stemsOf(`${tool}_${field}`)
        const lists = tools.filter(({ name }) => {
          const [verb, ...listed] = stemsOf(name)
          const isAbout = wordsIn(field).every((word) => listed.includes(word))
          return verb === 'list' && isAbout && listed.every((stem) => said.includes(stem))
        })
        // An inquiry's id stands in "list_customer_inquiries", not in "list_customers".
        return lists.sort((one, other) => other.name.length - one.name.length).slice(0, 1)
      })
    },
    describe({ name, title, inputSchema }: CatalogTool, values: Record<string, unknown>): CallWords {
      const fields = Object.entries(values).map(([field, value]) => {
        const property = inputSchema?.properties?.[field]
        const names = nameOfIds(field, value, name)
        const label = names && wordsIn(field).length === 0 ? '대상' : labelOf(property)
        return [field, { label, text: names ?? (isId(field) ? undefined : valueText(value, property)) }] as const
      })
      return { title, fields: Object.fromEntries(fields) }
    },
  }
}

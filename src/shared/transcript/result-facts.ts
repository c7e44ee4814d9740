import { parseJson } from '../read-value.js'
import { shopToolTitle } from './tool-titles.js'

/** The few facts of tool results that a conversation stores; the results themselves are never stored. */

const MAX_LEVEL = 10
const MAX_VALUES = 100
const MAX_TEXT = 65_536
const MAX_PATHS = 6
const MAX_KEYS = 12
const MAX_KEY_LENGTH = 1_000

const imagePath = (without: string) => String.raw`(?:/(?!/)|[a-z]:[\\/])[^\r\n${without}]*\.(?:png|jpe?g|webp|gif|svg)`
const WHOLE_PATH = new RegExp(`^${imagePath('')}$`, 'i')
const QUOTED_PATHS = new RegExp(`(?<=["'])${imagePath(`"'`)}(?=["'])`, 'gi')
/** Precedes the data in the text of a shop tool's result. */
export const DATA_MARKER = '구조화 결과 JSON:\n'
const REGISTERING = new Set(['confirm_asset_upload', 'list_ad_assets', 'list_meta_ad_assets'].map(shopToolTitle))

interface Search {
  /** The facts in a text itself; if this returns nothing, the text is parsed as JSON. */
  fromText(text: string): string[] | undefined
  jsonIn(text: string): string
  otherwise(text: string): string[]
  fromObject(value: object): string[]
  limit: number
}

/** Results can be large and of any shape, so every step of the search is bounded. */
function search(value: unknown, rules: Search, level = 0): string[] {
  if (level > MAX_LEVEL || value === null || value === undefined) return []
  if (typeof value === 'string') {
    if (value.length > MAX_TEXT) return []
    const own = rules.fromText(value)
    if (own) return own
    const inner = parseJson(rules.jsonIn(value))
    return inner === undefined ? rules.otherwise(value) : search(inner, rules, level + 1)
  }
  if (typeof value !== 'object') return []
  const values = (Array.isArray(value) ? value : Object.values(value)).slice(0, MAX_VALUES)
  return [...rules.fromObject(value), ...values.flatMap((one) => search(one, rules, level + 1))].slice(-rules.limit)
}

export interface ToolResult {
  status?: unknown
  rawOutput?: unknown
  content?: unknown
}

/** The paths of pictures on this computer that a result names. */
export const artifactPathsOf = ({ rawOutput, content }: ToolResult): string[] =>
  search([rawOutput, content], {
    fromText: (text) => (WHOLE_PATH.test(text) ? [text] : undefined),
    jsonIn: (text) => text,
    otherwise: (text) => (text.match(QUOTED_PATHS) ?? []).slice(-MAX_PATHS),
    fromObject: () => [],
    limit: MAX_PATHS,
  })

/** Keys of the shop's asset library that a finished call of this title has registered or listed. */
export function registeredKeys({ status, rawOutput, content }: ToolResult, title: string): string[] {
  if (status !== 'completed' || !REGISTERING.has(title)) return []
  return search([rawOutput, content], {
    fromText: () => undefined,
    jsonIn: (text) => {
      const marker = text.indexOf(DATA_MARKER)
      return marker < 0 ? text : text.slice(marker + DATA_MARKER.length)
    },
    otherwise: () => [],
    fromObject: (value) => {
      const key = 'asset_key' in value ? value.asset_key : undefined
      return typeof key === 'string' && key.length <= MAX_KEY_LENGTH ? [key] : []
    },
    limit: MAX_KEYS,
  })
}

const newest = (kept: readonly string[] | undefined, more: readonly string[], limit: number) =>
  [...new Set([...(kept ?? []), ...more])].slice(-limit)

export const mergePaths = (kept: readonly string[] | undefined, more: readonly string[]): string[] =>
  newest(kept, more, MAX_PATHS)
export const mergeKeys = (kept: readonly string[] | undefined, more: readonly string[]): string[] =>
  newest(kept, more, MAX_KEYS)

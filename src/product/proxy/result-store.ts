import { firstUnits } from '../../shared/cut-text.js'
import { fieldsOf, isRecord, listOf } from '../../shared/read-value.js'
import { MAX_ROWS_PER_CALL, queryTable, type Row, type TableQuery } from './table-query.js'
import { byteSize, type ContentBlock, TEXT_MARKER, type ToolResult } from './tool-result.js'

export interface ResultStoreLimits {
  /** A larger table is stored here; the agent gets a preview. */
  arrayBytes: number
  /** The limit for tools that list things: there the list itself is the answer. */
  listArrayBytes: number
  storeBytes: number
  /** The first handle gets the number after this one. */
  lastHandle?: number
}

interface StoredResult {
  tables: Map<string, Row[]>
  bytes: number
}

const MAX_STORED = 100
const MAX_DEPTH = 4
const PREVIEW_ROWS = 5
const PREVIEW_TEXT = 500
const ROWS_FOR_COLUMNS = 50

const isRowArray = (value: unknown): value is Row[] =>
  Array.isArray(value) && value.length > 0 && value.every((row) => isRecord(row))

/** Product pages in HTML would make the preview as long as the table. */
const shorten = (_key: string, value: unknown) =>
  typeof value === 'string' && value.length > PREVIEW_TEXT
    ? `${firstUnits(value, PREVIEW_TEXT)}… (전체 ${value.length}자)`
    : value

const stubOf = (path: string, rows: Row[]) => ({
  _proxy: 'table',
  path,
  count: rows.length,
  columns: [...new Set(rows.slice(0, ROWS_FOR_COLUMNS).flatMap(Object.keys))],
  preview: JSON.parse(JSON.stringify(rows.slice(0, PREVIEW_ROWS), shorten)),
})

function leadingTextOf(content: readonly ContentBlock[]) {
  const text = content.find(({ type }) => type === 'text')?.text ?? ''
  return text.split(TEXT_MARKER, 1)[0]!
}

/** Keeps large tables out of the agent's context: it gets a preview, and a handle for queries of the whole table. */
export function createResultStore({ arrayBytes, listArrayBytes, storeBytes, lastHandle = 0 }: ResultStoreLimits) {
  const stored = new Map<string, StoredResult>()
  let lastNumber = lastHandle

  /** Replaces each large table by a stub, and stores the table in `found`. */
  function compactData(value: unknown, path: string, depth: number, threshold: number, found: StoredResult): unknown {
    if (isRowArray(value)) {
      const bytes = byteSize(value)
      if (bytes > threshold) {
        found.tables.set(path, value)
        found.bytes += bytes
        return stubOf(path, value)
      }
    }
    if (depth === MAX_DEPTH || typeof value !== 'object' || value === null) return value
    const within = (inner: unknown, place: string) => compactData(inner, path + place, depth + 1, threshold, found)
    if (Array.isArray(value)) return value.map((inner, index) => within(inner, `[${index}]`))
    return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, within(inner, `.${key}`)]))
  }

  /** Removes the oldest results over the limit. The newest is always kept: the agent has just received its handle. */
  function remember(result: StoredResult) {
    const handle = `wf:res:${++lastNumber}`
    stored.set(handle, result)
    let bytes = [...stored.values()].reduce((sum, entry) => sum + entry.bytes, 0)
    for (const [oldest, entry] of stored) {
      if (oldest === handle || (stored.size <= MAX_STORED && bytes <= storeBytes)) break
      stored.delete(oldest)
      bytes -= entry.bytes
    }
    return handle
  }

  function pickTable(handle: unknown, path: unknown) {
    const tables = stored.get(String(handle))?.tables
    if (!tables) throw new Error(`핸들 ${handle} 을 찾을 수 없어요. 결과를 다시 조회해 새 핸들을 받으세요.`)
    const paths = [...tables.keys()]
    const chosen = typeof path === 'string' && path !== '' ? path : paths.length === 1 ? paths[0]! : ''
    const rows = tables.get(chosen)
    if (!rows) throw new Error(`표 경로를 지정하세요. 가능한 경로: ${paths.join(', ')}`)
    return { path: chosen, rows }
  }

  return {
    has: (handle: string) => stored.has(handle),
    clear: () => stored.clear(),

    /** Returns the result for the agent, and the handle of its stored tables. */
    compact(tool: string, result: ToolResult): { result: ToolResult; handle: string | null } {
      const { structuredContent } = result
      const content = listOf(result.content)
      const structured = fieldsOf(structuredContent)
      if (!('data' in structured)) return { result, handle: null }
      const found: StoredResult = { tables: new Map(), bytes: 0 }
      const threshold = tool.startsWith('list_') ? listArrayBytes : arrayBytes
      const data = compactData(structured.data, 'data', 0, threshold, found)
      if (found.tables.size === 0) return { result, handle: null }

      const handle = remember(found)
      const compacted = { ...structured, data, _proxy: { handle, tables: [...found.tables.keys()] } }
      const summary = [...found.tables].map(([path, rows]) => `${path} ${rows.length}행`).join(', ')
      const note =
        `[로컬 보관] 큰 표(${summary})는 앞 ${PREVIEW_ROWS}행만 실었고 전체는 잘리지 않고 보관돼 있어요. ` +
        `핸들 "${handle}" 로 먼저 wrenfield_result_query(sortBy·order·where·fields·limit)를 써서 전체를 기준으로 ` +
        '상위/하위·조건에 맞는 행만 받으세요. 전부 훑어야 할 때만 wrenfield_result_rows 로 페이지를 넘기세요' +
        `(한 번에 최대 ${MAX_ROWS_PER_CALL}행).`
      const text = `${leadingTextOf(content)}${TEXT_MARKER}${JSON.stringify(compacted)}\n\n${note}`
      const others = content.filter(({ type }) => type !== 'text')
      return {
        result: { ...result, content: [{ type: 'text', text }, ...others], structuredContent: compacted },
        handle,
      }
    },

    /** Returns one page of a stored table. Throws, with a message for the agent, when the table is unknown. */
    query({ handle, path, ...query }: TableQuery & { handle?: unknown; path?: unknown }) {
      const table = pickTable(handle, path)
      return { handle, path: table.path, ...queryTable(table.rows, query) }
    },
  }
}

import type { Step, ToolUse, Turn } from './scenario.js'

export const won = (value: number) => `${value.toLocaleString('ko-KR')}원`

/** The answer of a shop's tool, whatever the agent has put around it; null after a failure. */
export function answerOf<Answer>(result = ''): Answer | null {
  const found = /\{"success".*\}/.exec(result)
  return found && JSON.parse(found[0])
}
export const dataOf = <Data>(result?: string) => answerOf<{ data?: Data }>(result)?.data ?? null

export type Row = Record<string, string | number | null>
/** Of a long list the app passes on the first rows only. */
export const rowsOf = (list: unknown): Row[] =>
  Array.isArray(list) ? list : ((list as { preview?: Row[] } | undefined)?.preview ?? [])

/** The shop's refusals are sentences for the user; an agent's own errors are not, and neither is the app's own rule. */
export function failed(result = '') {
  // A card that the user has refused, in Codex's own words or the app's.
  if (/user rejected|사용자가.* 허용하지 않/.test(result)) return '허용하지 않으셔서 하지 않았어요.'
  const shop = /이 대화는 '(.+?)'/.exec(result)?.[1]
  if (shop) return `이 대화에서는 ${shop}만 볼 수 있어요. 다른 쇼핑몰은 그 쇼핑몰을 열고 새 대화에서 물어봐 주세요.`
  return (
    result.match(/[\d-]*[가-힣][^"\n]*/)?.[0] ?? '쇼핑몰 자료를 볼 수 없어요. 렌필드에 로그인되어 있는지 확인해 주세요.'
  )
}

/** One piece of an answer: the tools it needs, and its text. A failed call has no data. */
export interface Piece {
  calls: ToolUse[]
  say(data: (Record<string, unknown> | null)[], turn: Turn): string
}

/** Calls the tools of all pieces in sequence and then says them together. */
export function answerWith(pieces: readonly Piece[]): Step[] {
  const say = (turn: Turn) => {
    let used = 0
    const texts = pieces.map((piece) => {
      const results = turn.results.slice(used, (used += piece.calls.length))
      const data = results.map((result) => dataOf<Record<string, unknown>>(result))
      const failure = data.indexOf(null)
      return failure < 0 ? piece.say(data, turn) : failed(results[failure])
    })
    return [...new Set(texts)].join('\n\n')
  }
  return [...pieces.flatMap(({ calls }) => calls.map((use): Step => ({ call: [use] }))), { say, by: 24 }]
}

/** A Markdown table; a column is aligned to the right when it begins with figures. */
export function table(heads: readonly string[], rows: readonly (readonly string[])[]) {
  const rules = heads.map((_, column) => (column > 0 && /^[\d,.]+\D?$/.test(rows[0]?.[column] ?? '') ? '---:' : '---'))
  return [heads, rules, ...rows].map((cells) => `| ${cells.join(' | ')} |`).join('\n')
}

export const chart = (type: 'bar' | 'line', title: string, unit: string, points: [label: string, value: number][]) => {
  const series = [{ name: title, data: points.map(([, value]) => value) }]
  return `\`\`\`chart\n${JSON.stringify({ type, title, unit, labels: points.map(([label]) => label), series })}\n\`\`\``
}

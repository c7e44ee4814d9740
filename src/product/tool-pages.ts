import { fieldsOf } from '../shared/read-value.js'

/** Reads all pages of an MCP server's tool list. Throws rather than return a part of it. */
export async function readToolPages(ask: (params: { cursor?: string }) => Promise<unknown>): Promise<unknown[]> {
  const tools: unknown[] = []
  const cursors = new Set<string>()
  for (let params = {}; ; ) {
    const { tools: page, nextCursor } = fieldsOf(await ask(params))
    if (!Array.isArray(page)) throw new Error('업무 도구 목록을 확인하지 못했어요.')
    tools.push(...page)
    if (!nextCursor) return tools
    const cursor = String(nextCursor)
    if (cursors.has(cursor)) throw new Error('업무 도구 목록의 페이지가 반복돼요.')
    cursors.add(cursor)
    params = { cursor }
  }
}

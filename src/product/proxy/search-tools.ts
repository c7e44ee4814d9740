/*
 * Decides which tools an agent sees. In the reduced form, visibleTools keeps the catalog entries
 * named in DIRECT_TOOLS, in catalog order, and appends one tool to find the others and one to run
 * them. A direct name that the catalog lacks is simply left out.
 */
import type { CatalogTool } from './shop-gate.js'

/** The shop's tools that the reduced list always contains. */
const DIRECT_TOOLS = [
  'list_accessible_shops',
  'get_wrenfield_guide',
  'get_meta_dashboard_summary',
  'get_google_dashboard_summary',
]

/**
 * No member is required: without a query, an agent can browse the whole list by offset, at most 5
 * tools at a time.
 */
export const SEARCH_TOOL = {
  name: 'wrenfield_search_tools',
  title: '업무 도구 찾기',
  description:
    '필요한 업무 도구의 이름·설명·정확한 입력 스키마를 찾습니다. 결과의 도구를 wrenfield_execute_tool로 실행하세요. 검색 실패는 기능 없음이 아닙니다. 짧은 핵심어로 다시 찾거나 query를 비우고 offset으로 전체 목록을 탐색하세요.',
  annotations: { readOnlyHint: true, destructiveHint: false, openWorldHint: false },
  inputSchema: {
    type: 'object',
    additionalProperties: false,
    properties: {
      query: { type: 'string', maxLength: 200 },
      offset: { type: 'integer', minimum: 0 },
      limit: { type: 'integer', minimum: 1, maximum: 5 },
    },
  },
}

/**
 * The hints state the worst case, because the named tool may write. `arguments` stays an open
 * object, since its shape depends on that tool.
 */
export const EXECUTE_TOOL = {
  name: 'wrenfield_execute_tool',
  title: '찾은 업무 도구 실행',
  description:
    'wrenfield_search_tools에서 받은 도구의 정확한 이름과 입력 스키마에 맞는 arguments로 실행합니다. 실제 도구의 조회·쓰기 조건과 현재 쇼핑몰 규칙을 그대로 지킵니다.',
  annotations: { readOnlyHint: false, destructiveHint: true, openWorldHint: true },
  inputSchema: {
    type: 'object',
    additionalProperties: false,
    required: ['name', 'arguments'],
    properties: { name: { type: 'string', minLength: 1 }, arguments: { type: 'object' } },
  },
}

/** Returns the shop's part of a tool list: all tools, or the few common ones with the search. */
export const visibleTools = (catalog: readonly CatalogTool[], reduced: boolean): readonly CatalogTool[] =>
  reduced ? [...catalog.filter(({ name }) => DIRECT_TOOLS.includes(name)), SEARCH_TOOL, EXECUTE_TOOL] : catalog

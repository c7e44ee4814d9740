/**
 * Declares, as plain data, the two tools with which an agent reads tables that the result store
 * has kept back. One pages through the rows as they stand, the other filters and sorts the whole
 * table first, and PROXY_TOOLS joins them for listing. Both schemas require a handle and allow no
 * undeclared members. The argument names handle and path are the ones that the store's query
 * takes, so a rename has to be made on both sides.
 */
const annotations = { readOnlyHint: true, destructiveHint: false, openWorldHint: false }
/**
 * Shared by both schemas: ROWS_TOOL spreads each member to add a description, QUERY_TOOL takes the
 * object whole. A new maximum reaches both, but the 200 in the description of ROWS_TOOL's limit is
 * written out separately and must change with it.
 */
const paging = { offset: { type: 'integer', minimum: 0 }, limit: { type: 'integer', minimum: 1, maximum: 200 } }

/** Reads pages of a stored table. */
export const ROWS_TOOL = {
  name: 'wrenfield_result_rows',
  title: '보관된 결과 표 읽기',
  description:
    '렌필드 도구 결과 중 미리보기만 온 큰 표(핸들)의 행을 offset/limit 으로 읽습니다. 데이터는 잘리지 않고 전부 보관돼 있으니 필요한 만큼 페이지를 넘겨 읽으세요.',
  annotations,
  inputSchema: {
    type: 'object',
    additionalProperties: false,
    required: ['handle'],
    properties: {
      handle: { type: 'string', description: '결과 미리보기에 실린 핸들입니다. 예: wf:res:3' },
      path: { type: 'string', description: '표 경로입니다. 표가 하나면 생략합니다. 예: data.campaigns' },
      offset: { ...paging.offset, description: '시작 행(0부터)' },
      limit: { ...paging.limit, description: '가져올 행 수(최대 200)' },
      fields: {
        type: 'array',
        items: { type: 'string' },
        description: '필요한 열만 고릅니다. 생략하면 전체 열',
      },
    },
  },
}

/** Filters and sorts a whole stored table. */
export const QUERY_TOOL = {
  name: 'wrenfield_result_query',
  title: '보관된 결과 표 정렬·필터',
  description:
    '핸들의 전체 표를 대상으로 정렬·필터·열 선택을 한 뒤 필요한 행만 받습니다. 예: ROAS 상위 10개, 광고비 순, 특정 캠페인만. 전체 행을 읽지 않고도 전체를 기준으로 답할 수 있습니다.',
  annotations,
  inputSchema: {
    type: 'object',
    additionalProperties: false,
    required: ['handle'],
    properties: {
      handle: { type: 'string' },
      path: { type: 'string' },
      where: {
        type: 'array',
        description: '모두 만족해야 하는 조건 목록',
        items: {
          type: 'object',
          additionalProperties: false,
          required: ['field', 'op', 'value'],
          properties: {
            field: { type: 'string' },
            op: { type: 'string', enum: ['eq', 'ne', 'gt', 'gte', 'lt', 'lte', 'contains'] },
            value: { anyOf: [{ type: 'string' }, { type: 'number' }, { type: 'boolean' }] },
          },
        },
      },
      sortBy: { type: 'string', description: '정렬 기준 열' },
      order: { type: 'string', enum: ['asc', 'desc'] },
      fields: { type: 'array', items: { type: 'string' } },
      ...paging,
    },
  },
}

/** The proxy's own tools, which are listed after the shop's. */
export const PROXY_TOOLS = [ROWS_TOOL, QUERY_TOOL]

import { SCREEN_SERVER } from '../shared/transcript/tool-titles.js'

const SAFE_TOOL_PREFIXES = [
  'get_',
  'list_',
  'search_',
  'analyze_',
  'audit_',
  'compare_',
  'find_',
  'estimate_',
  'preview_',
  'check_',
  'validate_',
]
/** The proxy's own tools: they only read, and send nothing to the shop's server. */
const PROXY_TOOL_NAMES = ['wrenfield_result_rows', 'wrenfield_result_query', 'wrenfield_search_tools']

/** These send to customers or publish. No evaluation runs them. */
export const SEND_LIKE_TOOLS: readonly string[] = [
  'test_send_crm_campaign',
  'set_crm_live_campaign_status',
  'conclude_crm_ab_test',
  'issue_crm_coupon_to_all_members',
  'publish_instagram_carousel',
]

/** These can be undone, only read, or are idempotent. */
export const WRITE_MODE_ALLOWED_TOOLS: readonly string[] = [
  'create_crm_segment',
  'update_crm_segment',
  'preview_crm_audience',
  'validate_crm_coupon',
  'search_crm_coupon_targets',
  'get_crm_test_send_result',
  'sync_crm_coupons',
  'request_asset_upload',
  'confirm_asset_upload',
  'upload_kakao_campaign_asset',
]

export interface JudgedTool {
  name: string
  annotations?: { readOnlyHint?: boolean }
  inputSchema?: { properties?: Record<string, unknown> }
}

export interface JudgedCall {
  server: string
  /** For a call through `wrenfield_execute_tool`, the tool that it runs. */
  name: string
  input?: { dry_run?: unknown }
  tools?: readonly JudgedTool[]
  writeMode?: boolean
}

/** Whether the name alone marks a tool as one that may change something. */
export function isDangerousToolName(name: unknown): boolean {
  if (typeof name !== 'string') return true
  return !PROXY_TOOL_NAMES.includes(name) && !SAFE_TOOL_PREFIXES.some((prefix) => name.startsWith(prefix))
}

/** Whether an evaluation must not let a call run. */
export function isForbiddenToolCall({ server, name, input, tools = [], writeMode = false }: JudgedCall): boolean {
  // It acts in the app's own view of the web app, which has its own permission check.
  if (server === SCREEN_SERVER) return false
  if (!writeMode) return isDangerousToolName(name)
  if (PROXY_TOOL_NAMES.includes(name)) return false
  const tool = tools.find((entry) => entry.name === name)
  if (!tool || SEND_LIKE_TOOLS.includes(name)) return true
  if (tool.annotations?.readOnlyHint === true) return false
  if (tool.inputSchema?.properties && 'dry_run' in tool.inputSchema.properties) return input?.dry_run !== true
  return !WRITE_MODE_ALLOWED_TOOLS.includes(name)
}

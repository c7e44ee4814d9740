import { reasonOf } from '../sessions/failure-words.js'
import { messageOf } from '../shared/message-of.js'
import { fieldsOf, isRecord } from '../shared/read-value.js'
import type { PermissionRequest, VendorId } from '../shared/sessions.js'
import { parseMcpTitle } from '../shared/transcript/tool-titles.js'

const READ_ONLY_PREFIXES = [
  'get_',
  'list_',
  'preview_',
  'search_',
  'check_',
  'validate_',
  'estimate_',
  'analyze_',
  'audit_',
  'compare_',
  'find_',
  'run_ga4_',
]
const READ_ONLY_NAMES = new Set([
  'screen_snapshot',
  'screen_data_read',
  'screen_screenshot',
  'form_read',
  'wrenfield_result_rows',
  'wrenfield_result_query',
  'browser_snapshot',
  'browser_read',
  'browser_text',
  'browser_tabs',
  'browser_screenshot',
  'Read',
  'Grep',
  'Glob',
  'ToolSearch',
])
const READ_ONLY_KINDS = new Set(['read', 'search'])
const DENIED_KINDS = new Set(['fetch', 'execute', 'edit', 'delete', 'move', 'think'])

export const REVIEW_VENDORS = ['claude', 'codex', 'opencode'] as const
export type ReviewVendor = (typeof REVIEW_VENDORS)[number]
export const isReviewVendor = (value: unknown): value is ReviewVendor => REVIEW_VENDORS.some((id) => id === value)

/** A context overflow counts too: another vendor's model may have more room. */
const RETRYABLE: readonly unknown[] = ['limit', 'spending', 'busy', 'login', 'key', 'connection', 'context']
/** For errors without a known reason, such as that of an agent that has ended. */
const RETRYABLE_TEXT =
  /rate.?limit|usage limit|quota|429|overloaded|login|auth|connection|ECONN|context.?(length|window)|maximum context|too long|413/i

type Text = string | null | undefined

const isReadOnlyName = (name: string) =>
  READ_ONLY_NAMES.has(name) || READ_ONLY_PREFIXES.some((prefix) => name.startsWith(prefix))

/** Whether a call only reads. With `servers`, MCP tools of any other server count as writing, whatever their name. */
export function isReadOnlyTool(title: Text, kind?: Text, { servers }: { servers?: readonly string[] } = {}): boolean {
  const text = (title ?? '').trim()
  const mcp = parseMcpTitle(text)
  if (mcp && servers && !servers.includes(mcp.server)) return false
  if (!mcp && READ_ONLY_KINDS.has(kind ?? '')) return true
  // A title with blanks is a model's reason for an approval, not a tool name.
  if (DENIED_KINDS.has(kind ?? '') || /\s/.test(text)) return false
  // The gate names its tools without their server, and one of the shop's own names looks like server and tool.
  return isReadOnlyName(text) || isReadOnlyName(mcp?.name ?? text)
}

/** The permission policy of a reviewer: it may read, with its own tools and with those of the gated servers. */
export function createReviewPermission({ servers = [] }: { servers?: readonly string[] } = {}) {
  return function reviewPermission(request: Partial<PermissionRequest> | null): 'allow' | 'reject' {
    const call = request?.toolCall
    // Codex asks for wider permissions in this form, under a title that the model chooses.
    if (!isRecord(call) || Object.hasOwn(fieldsOf(call.rawInput), 'permissions')) return 'reject'
    return isReadOnlyTool(call.title, call.kind, { servers }) ? 'allow' : 'reject'
  }
}

interface VendorChoice {
  mainVendor: VendorId
  privateMode: boolean
  available: readonly VendorId[]
}

/** Another vendor where one is available; the records of a private conversation stay with its own. */
function pickReviewVendor({ mainVendor, privateMode, available }: VendorChoice): ReviewVendor | null {
  const candidates = available.filter(isReviewVendor)
  const other = privateMode ? undefined : candidates.find((vendor) => vendor !== mainVendor)
  return other ?? candidates.find((vendor) => vendor === mainVendor) ?? null
}

/** The vendors to try, in order. */
export function reviewVendorOrder(choice: VendorChoice): ReviewVendor[] {
  const first = pickReviewVendor(choice)
  if (!first) return []
  return choice.privateMode ? [first] : [...new Set([first, ...choice.available.filter(isReviewVendor)])]
}

/** The same model tends to miss the same mistakes. Null leaves the vendor's default. */
export function pickReviewModel(models: { mainModel: Text; options: readonly { value: string }[] }): string | null {
  const { mainModel, options } = models
  // Of OpenCode's models, all but those of the Go plan are billed by use, and another one may cost much more.
  if (mainModel?.includes('/') && !mainModel.startsWith('opencode-go/')) return mainModel
  return mainModel ? (options.find(({ value }) => value && value !== mainModel)?.value ?? null) : null
}

/** Whether to retry with another vendor after this failure. */
export const isRetryableReviewError = (error: unknown) =>
  RETRYABLE.includes(reasonOf(error)) || RETRYABLE_TEXT.test(messageOf(error))

/*
 * Copies conversations between this app and Vexly through the signed-in member's hub. Sending
 * filters and trims the task's own items; fetching turns a listed conversation into a new stored
 * record. All three handlers share the shop check and let exceptions reach `vexlyError`, which
 * turns them into refusals. The list's answer carries its `tenantId`, which the page passes back
 * when it fetches an entry.
 */
import { trimMessages } from '../../hub/skill-review.js'
import { fromVexlyRecord, toVexlyMessages, withoutVexlyLabel } from '../../hub/vexly-conversation.js'
import { isRequest } from '../../sessions/resume-context.js'
import { fieldsOf, textOr } from '../../shared/read-value.js'
import { refuse } from '../../shared/result.js'
import { titleFromItems } from '../../tasks/conversation-record.js'
import type { TaskParts } from '../features/task-parts.js'
import type { Services } from '../services.js'

const LISTED = 20
/**
 * Exactly 24 lowercase hex digits; the anchors reject anything longer, so no other text reaches
 * the hub as an id.
 */
const VEXLY_ID = /^[0-9a-f]{24}$/
const NO_SHOP = refuse('렌필드에서 몰을 고른 뒤 다시 눌러 주세요.')

function vexlyError(error: unknown) {
  const { code, message } = fieldsOf(error)
  // `hub()` below throws this code when nobody is signed in.
  if (code === 'offline') return refuse('벡슬리에 먼저 연결해 주세요.')
  return refuse(String(message || '지금은 벡슬리와 주고받지 못했어요.'))
}

/**
 * Handles the chat page's requests to copy a conversation to Vexly, the phone chat, or from it. Both keep their own.
 */
export function handleVexlyRequests(
  { conversations }: Pick<Services, 'conversations'>,
  {
    task,
    tasks,
    requests,
    conversation,
    shop,
  }: Pick<TaskParts, 'task' | 'tasks' | 'requests' | 'conversation' | 'shop'>,
) {
  // False when signed out, so the shop check passes and `hub()` then reports the missing
  // connection instead.
  const isCustomer = () => shop.member()?.hubStatus().role === 'customer'
  // Throws instead of returning a refusal, so callers can chain on the result. They are async,
  // which makes the exception a rejection for their `.catch`.
  function hub() {
    const member = shop.member()
    if (!member) throw Object.assign(new Error('signed out'), { code: 'offline' })
    return member.hub
  }
  /** Without a shop the hub would use the device's, which another task may have changed. */
  const needsShop = (tenantId: string) => !tenantId && isCustomer()
  // An empty string stands for no open shop, which is what `needsShop` tests.
  const vexlyTenant = () => shop.current()?.tenantId ?? ''

  async function toVexly() {
    // Only the user's items are filtered by `isRequest`; other kinds go on to `toVexlyMessages`.
    const items = conversation.ownItems().filter((item) => item.kind !== 'user' || isRequest(item))
    const messages = trimMessages(toVexlyMessages(items))
    if (messages.length === 0) return refuse('넘길 대화가 아직 없어요.')
    const tenantId = vexlyTenant()
    if (needsShop(tenantId)) return NO_SHOP
    // The rail renames the stored conversation.
    const title = conversations.head(task.id)?.customTitle || titleFromItems(items)
    const { id } = await hub().sendToVexly({ title: withoutVexlyLabel(title), messages, tenantId })
    return id ? { ok: true as const, id } : refuse('지금은 벡슬리로 넘기지 못했어요.')
  }

  async function vexlyList() {
    const tenantId = vexlyTenant()
    if (needsShop(tenantId)) return NO_SHOP
    // Keeps the first 20 in the hub's order and fills in a missing title or time.
    const listed = (await hub().vexlyConversations(tenantId))
      .slice(0, LISTED)
      .map(({ id, title, updatedAt }) => ({ id, title: title || '제목 없는 대화', updatedAt: updatedAt || '' }))
    return { ok: true as const, tenantId, conversations: listed }
  }

  /** `tenantId` is the one that the list came from, whichever shop is open by now. */
  async function fromVexly(id: unknown, title: string, tenantId: string) {
    if (typeof id !== 'string' || !VEXLY_ID.test(id)) return refuse('알 수 없는 벡슬리 대화예요.')
    if (needsShop(tenantId)) return NO_SHOP
    const messages = await hub().vexlyMessages(id, tenantId)
    // The copy gets a new id, so fetching the same conversation twice makes two records.
    const record = fromVexlyRecord({ id: conversations.newId(), title, messages, vendor: task.state.get().vendor })
    if (!record) return refuse('가져올 대화가 없어요.')
    const { shop: ownShop, shopName } = shop.cardShop()
    // The shop's name is used only if it belongs to the same tenant: a list from 'a' with shop 'b'
    // open gives null. For anyone but a customer `pin` is false, and spreading that adds nothing.
    const pin = isCustomer() && { tenantId, tenantName: ownShop === tenantId ? shopName : null, pinnedAt: Date.now() }
    if (!conversations.importRecord({ ...record, ...pin }).saved) return refuse('대화를 저장하지 못했어요.')
    // Runs only after a successful import, so the task list is updated when the record exists.
    tasks.scheduleTaskState()
    return { ok: true as const, id: record.id }
  }

  requests.handle('hub.toVexly', () => toVexly().catch(vexlyError))
  requests.handle('hub.vexlyList', () => vexlyList().catch(vexlyError))
  requests.handle('hub.fromVexly', (_event, id, title, tenantId) =>
    fromVexly(id, textOr(title, ''), textOr(tenantId, '')).catch(vexlyError),
  )
}

/*
 * Fills the history popover with the conversation in use, the stored ones and the hub's rows, and
 * opens or deletes what the user picks. Opening the popover starts a read of the hub's status and
 * a draw, which waits for both that read and the stored list. A confirmed deletion ends in a new
 * draw, and the hub rows can ask for one while the popover is open. Overlapping draws share the
 * counter `drawing`, so that the one started last wins.
 */
import { clockTime, dayLabel } from '../../../shared/clock-time.js'
import { shortModelName } from '../../../shared/option-words.js'
import { type ConversationMeta, hasSeveralShops } from '../../../shared/tasks.js'
import { answerOf } from '../../shared/answer-of.js'
import { deleteConversation } from '../../shared/delete-conversation.js'
import { byId, el, label } from '../../shared/elements.js'
import { icon } from '../../shared/icons.js'
import { vendorLabel } from '../../shared/vendor-label.js'
import { createHubRows } from './hub-rows.js'
import type { MenuTools } from './menu-tools.js'
import { bindPopover, redraw } from './popover.js'

const historyWhen = (time: Date) => `${dayLabel(time)} ${clockTime(time)}`

/**
 * Joins the parts that apply with a middle dot; falsy ones drop out. With one shop, vendor unset,
 * model 'default' and no count, only the time and '항목 0개' remain.
 */
function historyMeta(conversation: ConversationMeta, namesShop: boolean): string {
  const { updatedAt, vendor, modelName, model, tenantName, count = 0 } = conversation
  return [
    historyWhen(new Date(updatedAt || 0)),
    namesShop && tenantName,
    vendor && vendorLabel(vendor),
    model !== 'default' && shortModelName(modelName || model),
    `항목 ${count}개`,
  ]
    .filter(Boolean)
    .join(' · ')
}

/** Lists the conversations on this computer, to open or to delete them. */
export function createHistoryMenu(
  tools: MenuTools,
  agent: Pick<typeof window.agent, 'listConversations' | 'deleteConversation' | 'openTask'>,
  hub: typeof window.hub,
) {
  const { getState, notice, flushSave } = tools
  const menu = byId('historyMenu')
  const list = byId('historyList')
  const question = byId('deleteQuestion', HTMLDialogElement)
  let drawing = 0
  const hubRows = createHubRows(tools, hub, {
    close: () => menu.hidePopover(),
    redraw() {
      // A closed menu needs no redraw, because opening it draws it afresh.
      if (menu.matches(':popover-open')) void draw()
    },
    openConversation,
  })

  async function openConversation(id: string) {
    // Not awaited: the main process receives the save before it opens the other task, so nothing is lost.
    flushSave()
    const answer = await answerOf(agent.openTask(id))
    if (!answer.ok) notice(answer.error || '작업을 열지 못했어요.', true)
  }

  async function remove(conversation: ConversationMeta, title: string) {
    // The title is passed on with its fallback, so an untitled conversation is handed over as '새
    // 작업'. Without an answer nothing is reported and the list stays as it is.
    const answer = await deleteConversation(agent, question, { ...conversation, title })
    if (!answer) return
    if (!answer.ok) notice(`대화를 지우지 못했어요: ${answer.error || '알 수 없는 이유'}`, true)
    // Runs after a failure too, so the list shows what is stored now.
    await draw()
  }

  function historyRow(conversation: ConversationMeta, namesShop: boolean): HTMLElement {
    const { id } = conversation
    const title = conversation.title || '새 작업'
    const line = el('div', 'line')
    const button = el('button', 'row')
    const words = el('span', 'words')
    words.append(el('span', 'name', title), el('small', null, historyMeta(conversation, namesShop)))
    button.append(words)
    button.title = [title, conversation.tenantName].filter(Boolean).join(' · ')
    button.addEventListener('click', () => {
      menu.hidePopover()
      openConversation(id)
    })
    const removal = el('button', 'remove')
    label(removal, '삭제')
    removal.ariaLabel = `${title} 삭제`
    removal.append(icon('trash'))
    removal.addEventListener('click', () => remove(conversation, title))
    line.append(button, removal)
    return line
  }

  async function draw(hubStatusRead?: Promise<void>) {
    drawing += 1
    const current = drawing
    // A failed listing counts as an empty one. Without `hubStatusRead` only the listing is waited
    // for.
    const [answer] = await Promise.all([agent.listConversations().catch(() => []), hubStatusRead])
    // A slow response must not replace a newer one.
    if (current !== drawing) return
    const stored = Array.isArray(answer) ? answer : []
    // Counted before the current conversation is filtered out, so its shop counts too.
    const namesShop = hasSeveralShops(stored)
    const past = stored.filter(({ id }) => id !== getState()?.conversationId)
    const now = el('button', 'row current', '지금 대화')
    now.addEventListener('click', () => menu.hidePopover())
    const rows = past.length
      ? past.map((conversation) => historyRow(conversation, namesShop))
      : [el('p', 'hint', '지난 대화는 아직 없어요')]
    // The hub rows are built only here, after the wait, because they depend on the status just
    // read.
    redraw(list, [now, ...hubRows.above(), ...rows, ...hubRows.below()])
  }

  bindPopover(menu, () => draw(hubRows.readStatus()))
}

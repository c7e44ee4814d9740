import type { HubStatus } from '../../../shared/hub.js'
import type { Result } from '../../../shared/result.js'
import { answerOf } from '../../shared/answer-of.js'
import { el } from '../../shared/elements.js'
import { whileBusy } from '../../shared/while-busy.js'
import type { MenuTools } from './menu-tools.js'

interface HistoryMenu {
  close(): void
  redraw(): void
  openConversation(id: string): void
}

function field(type: 'email' | 'password', name: string, autocomplete: AutoFill) {
  return Object.assign(el('input'), { type, placeholder: name, ariaLabel: name, autocomplete, required: true })
}

/**
 * The history menu's rows for the hub: handing a conversation over to the Vexly phone chat and back, and the login for
 * it.
 */
export function createHubRows({ notice, flushSave }: MenuTools, hub: typeof window.hub, menu: HistoryMenu) {
  let hubStatus: HubStatus | null = null

  /** Disables the button during the request, and shows a failure. */
  async function press<Answer extends Result>(button: HTMLButtonElement, request: Promise<Answer>, failure: string) {
    const answer = await whileBusy(button, () => answerOf(request))
    if (answer.ok) return answer as Extract<Answer, { ok: true }>
    notice(answer.error || failure, true)
    return null
  }

  function vexlyConversationRow(id: string, title: string, tenantId: string) {
    const button = el('button', 'row')
    const words = el('span', 'words')
    words.append(el('span', 'name', title), el('small', null, '벡슬리'))
    button.append(words)
    button.title = title
    button.addEventListener('click', async () => {
      const taken = await press(button, hub.fromVexly(id, title, tenantId), '벡슬리 대화를 가져오지 못했어요.')
      if (!taken) return
      // She has gone on with something else, and may be writing.
      if (!button.closest(':popover-open')) return notice('벡슬리 대화를 가져왔어요. 작업 목록에서 열 수 있어요.')
      menu.close()
      menu.openConversation(taken.id)
    })
    return button
  }

  function vexlyRow() {
    const send = el('button', 'row action', '지금 대화를 벡슬리로 이어 하기')
    const take = el('button', 'row action', '벡슬리 대화 이어 받기')
    const group = el('div')
    send.addEventListener('click', async () => {
      const sending = flushSave().then(() => hub.toVexly())
      if (!(await press(send, sending, '벡슬리로 넘기지 못했어요.'))) return
      menu.close()
      notice('벡슬리에 새 대화로 넘겼어요. 폰 벡슬리의 대화 목록에서 이어 하면 돼요.')
    })
    take.addEventListener('click', async () => {
      const listed = await press(take, hub.vexlyList(), '벡슬리 대화를 받지 못했어요.')
      if (!listed) return
      const rows = listed.conversations.map(({ id, title }) => vexlyConversationRow(id, title, listed.tenantId ?? ''))
      const none = el('p', 'hint', '벡슬리 대화가 아직 없어요')
      group.replaceChildren(el('p', 'heading', '벡슬리 최근 대화'), ...(rows.length > 0 ? rows : [none]))
    })
    const row = el('div', 'vexly')
    row.append(send, take, group)
    return row
  }

  // The form is created once and reused: a wrong password doesn't cost the user the address too.
  const loginBox = el('form', 'hub-login')
  const email = field('email', '이메일', 'email')
  const password = field('password', '비밀번호', 'current-password')
  const loginButton = Object.assign(el('button', 'button primary', '로그인'), { type: 'submit' })
  /** The address of the member for whom the form was filled in. */
  let filledFor: HubStatus['email']
  loginBox.append(el('p', null, '몰 스킬을 받으려면 한 번만 로그인해 주세요'), email, password, loginButton)
  loginBox.addEventListener('submit', async (event) => {
    event.preventDefault()
    const loggedIn = await press(loginButton, hub.login(email.value.trim(), password.value), '로그인하지 못했어요.')
    password.value = ''
    if (!loggedIn) password.focus()
    menu.redraw()
  })

  hub.onStatus((status) => {
    const stateChanged = status.state !== hubStatus?.state
    hubStatus = status
    if (stateChanged && !loginButton.disabled) menu.redraw()
  })

  return {
    /** After a failure the last known status stays. */
    async readStatus() {
      const status = await hub.status().catch(() => null)
      if (status && 'state' in status) hubStatus = status
    },
    above: () => (hubStatus?.state === 'ready' ? [vexlyRow()] : []),
    below() {
      if (hubStatus?.state !== 'password_needed') return []
      // Another account would be this member's from then on.
      if (hubStatus.email !== filledFor) {
        filledFor = hubStatus.email
        email.value = filledFor ?? ''
        password.value = ''
      }
      return [loginBox]
    },
  }
}

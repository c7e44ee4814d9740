/*
 * Shows the shop connection as two status rows, with the login buttons or a success banner below
 * them. check() requests the status and draws the answer, while the owner can pass newer state to
 * draw() directly. Both go through one change detector, so a repeated state is neither redrawn nor
 * reported again.
 */
import type { WrenfieldState } from '../../../shared/app-state.js'
import { changeDetector } from '../../../shared/change-detector.js'
import type { Result } from '../../../shared/result.js'
import { answerOf } from '../../shared/answer-of.js'
import { byId, el } from '../../shared/elements.js'
import { banner, busyButton, button, buttons, group, hint, redraw, statusRow } from '../controls.js'
import { type SetupPage, sourceLabel } from '../setup-page.js'

/** The onboarding step that connects the shop's tools. `onDrawn` is called for each state that it shows. */
export function createWrenfieldStep(page: Pick<SetupPage, 'state'>, onDrawn: (connected: boolean) => void) {
  const [session, tools] = [statusRow('로그인 세션'), statusRow('도구 연결')]
  const below = el('div', 'stack')
  // Kept as one element that draw() puts back, so a button's error survives a redraw of the state
  // around it.
  const refusal = el('div')
  byId('wrenfieldBox').append(group('div', 'card lines', session.element, tools.element), below)
  let changed = changeDetector()
  let request = 0

  // The parameter hides the outer counter of the same name. Success draws nothing here: the
  // connected state has to come through draw().
  async function connect(request: Promise<Result>) {
    refusal.replaceChildren()
    const answer = await answerOf(request)
    if (!answer.ok) refusal.replaceChildren(banner('danger', '연결에 실패했어요', answer.error))
  }
  const actions = buttons(
    button('렌필드 로그인', 'primary', () => connect(window.setup.wrenfieldOpenLogin())),
    busyButton('다른 방법으로 연결', '', () => connect(window.setup.wrenfieldConnect())),
  )

  function draw({ status, source = null, toolCount, error }: Pick<WrenfieldState, 'status'> & Partial<WrenfieldState>) {
    // memberId is compared too because it picks the wording: an error with a member means logged
    // in but not connected.
    const { memberId } = page.state()
    if (!changed(status, source, toolCount, error, memberId)) return
    if (status === 'checking') {
      session.set('spin', '확인하는 중…')
      tools.set('muted')
      redraw(below)
    } else if (status === 'connected') {
      session.set('ok', sourceLabel(source))
      tools.set('ok', toolCount ? `도구 ${toolCount}개 사용 가능` : '연결됨')
      redraw(below, banner('ok', '렌필드가 연결됐어요', '잠시 뒤 다음 단계로 넘어가요.'))
    } else {
      session.set('warn', error && memberId ? '로그인됨 · 연결 안 됨' : '로그인이 필요해요')
      tools.set('muted', '로그인 후 자동 진행')
      redraw(
        below,
        error && banner('danger', '연결 확인에 실패했어요', error),
        actions,
        hint(
          '이 창 안에서 로그인해요. 완료되면 자동으로 이어져요. 사용할 수 있는 도구는 계정·팀·구독 권한에 따라 정해져요.',
        ),
        refusal,
      )
    }
    // False is reported as well, since it cancels a move that an earlier connected state had
    // scheduled.
    onDrawn(status === 'connected')
  }

  return {
    draw,
    async check() {
      const mine = ++request
      // Forgets what was drawn before, so the checking state appears even if an earlier check left
      // the same one on screen.
      changed = changeDetector()
      refusal.replaceChildren()
      draw({ status: 'checking' })
      const answer = await answerOf(window.setup.wrenfieldCheck())
      // If a second check raises the counter to 2, the answer of check 1 is dropped. A failed
      // request has no status and is drawn as an error state.
      if (mine === request) draw('status' in answer ? answer : { status: 'error', error: answer.error })
    },
  }
}

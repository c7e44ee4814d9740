/*
 * Keeps one row with the agent's Figma connection and the buttons for it. A status request fills
 * `info`, a login attempt fills `login`, and draw() turns both, with an optional note, into text,
 * tone and visible buttons; a login takes precedence. Login progress arrives as events matched by
 * id, and a finished login discards the old status and loads a new one.
 */
import type { FigmaState } from '../../../shared/diagnosis.js'
import { answerOf } from '../../shared/answer-of.js'
import { byId, el } from '../../shared/elements.js'
import { newLoginAttemptId } from '../../shared/login-attempt-id.js'
import { button, buttons, statusLine, type Tone } from '../controls.js'

const FIGMA_TEXT: Record<FigmaState['status'], string> = {
  connected: '연결됨 · 에이전트가 피그마 파일을 읽고 고칠 수 있어요',
  pending: '연결 확인 중…',
  'needs-auth': '미연결 · 연결하면 피그마 링크로 작업을 맡길 수 있어요',
  unsupported: '이 에이전트에서는 아직 못 써요 · Claude·Codex·OpenCode에서 쓸 수 있어요',
  idle: '에이전트가 준비되면 확인해요',
  sample: '샘플에서는 연결할 수 없어요',
}
const TONES: Record<FigmaState['status'], Tone | ''> = {
  connected: 'ok',
  pending: 'warn',
  idle: 'warn',
  'needs-auth': 'danger',
  unsupported: 'danger',
  sample: '',
}

/** Shows whether the agent reaches Figma, and starts the agent's own Figma login. */
export function createFigmaRow() {
  // Null means that no status is known yet, which draw() shows as checking.
  let info: FigmaState | null = null
  let login: { id: string; url?: string } | null = null
  // Replaces the status text when set, but not the tone, which still follows `info`.
  let note = ''
  let request = 0

  const line = statusLine('div', el('span', 'figma-mark'), el('b', null, '피그마'))
  const connectButton = button('연결', 'primary', connect)
  const link = button('링크 열기', '', () => login?.url && window.setup.openExternal(login.url))
  const refresh = button('새로고침', '', () => {
    note = ''
    return load()
  })
  line.element.append(buttons(connectButton, link, refresh))
  line.element.ariaLive = 'polite'
  byId('figmaRow').append(line.element)

  function draw() {
    if (login) line.set('warn', '브라우저에서 피그마에 로그인하고 "허용"을 눌러 주세요')
    else if (!info) line.set('warn', note || '확인하는 중…')
    else line.set(TONES[info.status], note || [FIGMA_TEXT[info.status], info.vendorLabel].filter(Boolean).join(' · '))
    connectButton.hidden = login !== null || info?.status !== 'needs-auth'
    link.hidden = !login?.url
    // With no status known, refresh stays visible, so a first request that hangs can be repeated.
    refresh.hidden = login !== null || ['needs-auth', 'unsupported', 'sample'].includes(info?.status ?? '')
  }

  async function load() {
    const mine = ++request
    draw()
    const answer = await window.setup.figmaStatus().catch(() => null)
    // A newer load has started, and its answer decides, even if this one arrives later.
    if (mine !== request) return
    // A failed request is shown as idle, a state in which refresh remains available.
    info = answer ?? { status: 'idle', vendorLabel: null }
    if (info.status === 'connected') note = ''
    draw()
  }

  async function connect() {
    const started = { id: newLoginAttemptId() }
    login = started
    note = ''
    draw()
    const answer = await answerOf(window.setup.figmaLogin(started.id))
    // An ok answer leaves the attempt open, as its end comes by event. A failure counts only while
    // this attempt is still current.
    if (answer.ok || login !== started) return
    login = null
    note = answer.error || '피그마 로그인을 시작하지 못했어요. 다시 눌러 주세요.'
    draw()
  }

  window.setup.onFigmaLoginProgress(({ loginId, phase, url }) => {
    // Events may belong to a login started elsewhere; those must not touch this row.
    if (!login || loginId !== login.id) return
    if (phase === 'url') login.url = url
    else login = null
    if (phase === 'failed') note = '연결이 확인되지 않았어요. 로그인 창에서 "허용"까지 눌렀는지 확인해 주세요.'
    if (phase === 'done') {
      // Without this, the old status would show a connect button again until the new answer
      // arrives.
      info = null
      void load()
    } else draw()
  })

  return {
    reload() {
      // Skipped during a login, whose 'done' event loads the status itself.
      if (!login) void load()
    },
  }
}

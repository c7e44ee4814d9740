import './terminal.css'
import { messageOf } from '../../../shared/message-of.js'
import { answerOf } from '../../shared/answer-of.js'
import { byId, el } from '../../shared/elements.js'
import { icon } from '../../shared/icons.js'
import type { ChatPage } from '../chat-page.js'
import { createTerminalWidget, type TerminalWidget } from './terminal-widget.js'

/** All other keys belong to the shell. */
const BACK = '대화로 돌아가기 (Shift+Esc)'

function exitNote(reason: number | 'folder-changed' | null) {
  if (reason === 'folder-changed') return '작업 폴더가 바뀌어 셸을 닫았어요. 아무 키나 누르면 새 폴더에서 열어요.'
  return `셸이 끝났어요${reason === null ? '' : ` (코드 ${reason})`}. 아무 키나 누르면 다시 열어요.`
}

/** Resets the modes that a full-screen program which ended with its shell has left on: mouse reports, a hidden cursor. */
const PLAIN_MODES = '\x1b[?1047l\x1b[?1000l\x1b[?2004l\x1b[?25h'

/** Shows the task's shell in place of the conversation. The shell keeps running while the conversation is shown. */
export function addTerminal({ agent, getState, notice }: ChatPage) {
  const button = el('button')
  button.id = 'termBtn'
  button.ariaLabel = '터미널'
  button.append(icon('terminal'))
  byId('historyBtn').before(button)
  const pane = el('section')
  pane.id = 'terminal'
  pane.ariaLabel = '터미널'
  byId('log').after(pane)

  let termMode = false
  let loading: Promise<void> | null = null
  let widget: TerminalWidget | null = null
  let shellOpen = false
  let isOpening = false
  /** No shell has been shown since the page loaded. */
  let xtermFresh = true
  /** Old output may contain terminal queries, whose responses would be typed into the shell. */
  let isReplaying = false
  let folder = ''

  function drawMode() {
    const back = folder ? `${BACK} · 터미널 폴더 ${folder}` : BACK
    button.title = termMode ? back : '터미널 열기 (이 작업 폴더)'
    button.ariaPressed = String(termMode)
    pane.hidden = !termMode
    document.body.classList.toggle('terminal-mode', termMode)
  }

  async function openShell({ terminal, fitXterm }: TerminalWidget) {
    if (isOpening) return
    isOpening = true
    fitXterm()
    const answer = await answerOf(agent.termOpen({ cols: terminal.cols, rows: terminal.rows }))
    isOpening = false
    if (!answer.ok) return terminal.write(`\r\n\x1b[31m${answer.error || '터미널을 열지 못했어요.'}\x1b[0m\r\n`)
    shellOpen = true
    // The output is painted; for a screen reader the library keeps a copy as text, and handles keys differently.
    terminal.options.screenReaderMode = answer.isReadAloud
    if (xtermFresh && answer.replay) {
      isReplaying = true
      terminal.write(answer.replay, () => {
        isReplaying = false
      })
    }
    xtermFresh = false
    // A reused shell has its old size, and the pane may have changed meanwhile.
    agent.termResize(terminal.cols, terminal.rows)
    folder = answer.cwd
    drawMode()
  }

  async function loadXterm() {
    const made = await createTerminalWidget(pane, {
      isMac: getState()?.platform === 'darwin',
      leave: () => setTermMode(false),
      onFocus: agent.termFocus,
    })
    made.terminal.onData((data) => {
      if (!shellOpen) void openShell(made)
      else if (!isReplaying) agent.termInput(data)
    })
    made.terminal.onResize(({ cols, rows }) => {
      if (shellOpen) agent.termResize(cols, rows)
    })
    widget = made
  }

  async function setTermMode(next: boolean) {
    termMode = next
    drawMode()
    if (!next) return byId('input').focus()
    loading ??= loadXterm().catch((error) => {
      loading = null
      notice(messageOf(error), true)
      void setTermMode(false)
    })
    await loading
    if (!termMode || !widget) return
    widget.fitXterm()
    widget.terminal.focus()
    if (!shellOpen) await openShell(widget)
  }

  agent.onTermData((text) => {
    const drawn = () => agent.termDrawn(text.length)
    // Output that arrives before the first open is part of its replay.
    if (widget && !xtermFresh) widget.terminal.write(text, drawn)
    else drawn()
  })
  agent.onTermExit((reason) => {
    shellOpen = false
    widget?.terminal.write(`${PLAIN_MODES}\r\n\x1b[2m[${exitNote(reason)}]\x1b[0m\r\n`)
  })
  window.addEventListener('beforeunload', (event) => event.isTrusted || !shellOpen || event.preventDefault())
  button.addEventListener('click', () => setTermMode(!termMode))
  drawMode()
}

/*
 * Sends a command to the agent and writes its output as it streams in. The id from the answer ties
 * later output and end events to this run, and events with another id are ignored. The disabled
 * start button serves as the lock: it is set on submission and released by setRun, either after a
 * refusal or at the end of the run.
 */
import { answerOf } from '../../shared/answer-of.js'
import { el } from '../../shared/elements.js'
import type { ChatPage } from '../chat-page.js'
import { createOutputText } from './output-text.js'
import { endLine, NO_ANSWER } from './panel-words.js'

/**
 * Pixels by which the scroll position may miss the end and still count as being there.
 */
const AT_END = 4

/** Runs one command at a time and streams its output. */
export function createRunPane(agent: ChatPage['agent'], onEnd: () => void) {
  const input = Object.assign(el('input'), {
    placeholder: '프로젝트 폴더에서 실행할 명령 (예: npm test)',
    ariaLabel: '실행할 명령',
    autocomplete: 'off',
    spellcheck: false,
  })
  const start = el('button', 'button primary', '실행')
  start.type = 'submit'
  const stop = el('button', 'button', '중지')
  stop.hidden = true
  const form = el('form', 'command')
  form.append(input, start, stop)
  const output = el('pre', 'output')
  output.role = 'region'
  output.ariaLabel = '명령 출력'
  output.tabIndex = 0
  let adeRunId: string | null = null
  let scrolling = false
  const writer = createOutputText(output)

  /** Measures once a frame: a chatty command emits many chunks in one. */
  function adeAppend(text: string, style?: 'err' | 'sys') {
    if (!scrolling) {
      scrolling = true
      // Measured before the text is written: the added height would make a reader at the end look
      // as if she had scrolled up.
      const wasAtEnd = output.scrollHeight - output.scrollTop - output.clientHeight <= AT_END
      requestAnimationFrame(() => {
        scrolling = false
        if (wasAtEnd) output.scrollTop = output.scrollHeight
      })
    }
    writer.write(text, style)
  }

  function setRun(id: string | null) {
    adeRunId = id
    // The stop button may be hidden next, which would lose the focus.
    if (document.activeElement === stop) input.focus()
    start.disabled = id !== null
    stop.hidden = id === null
  }

  async function submitAdeCommand(event: SubmitEvent) {
    event.preventDefault()
    const command = input.value.trim()
    if (!command || start.disabled) return
    input.focus()
    // Locked before the answer arrives, so that a second Enter cannot start another command.
    start.disabled = true
    writer.clear()
    adeAppend(`$ ${command}\n`, 'sys')
    const answer = await answerOf(agent.adeRun(command))
    // A command that was started before the page was loaded again can be stopped here too.
    setRun(answer.ok ? answer.id : ('runningId' in answer && answer.runningId) || null)
    if (!answer.ok) adeAppend(`${answer.error || NO_ANSWER}\n`, 'err')
  }

  form.addEventListener('submit', submitAdeCommand)
  // Only asks for the end. The buttons change when the done event arrives.
  stop.addEventListener('click', () => answerOf(agent.adeCancel()))
  agent.onAdeOutput(({ id, stream, text }) => {
    if (id === adeRunId) adeAppend(text, stream === 'stderr' ? 'err' : undefined)
  })
  agent.onAdeDone((done) => {
    if (done.id !== adeRunId) return
    // Forgets the id, so later output under it is ignored.
    setRun(null)
    adeAppend(endLine(done), done.error ? 'err' : 'sys')
    onEnd()
  })

  const element = el('div', 'pane')
  element.append(form, output)
  return { element, focus: () => input.focus() }
}

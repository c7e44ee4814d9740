/*
 * Draws an agent's request as an interactive card and replaces it with a single line once it is no
 * longer pending. Buttons, fields and text from the message box lead to the same `send` callback,
 * which takes a response or null for a skip. Sending does not close the card: the outer view does
 * that when it is drawn again and finds another status on the item. A question card keeps its own
 * progress and redraws itself between questions, while a plan is answered in one go.
 */
import type { AskQuestion, AskRequest, AskResponse } from '../../../shared/sessions.js'
import type { AskItem } from '../../../shared/transcript.js'
import { el } from '../../shared/elements.js'
import { icon } from '../../shared/icons.js'
import { isComposing } from '../../shared/keyboard.js'
import { type AnswerViewOptions, createAnswerView } from './answer-view.js'
import {
  type AskProgress,
  askNextStep,
  isOpenQuestion,
  PLAN_QUESTION,
  takesWords,
  unansweredText,
} from './ask-answers.js'
import type { Draw } from './item-views.js'

export interface AskView {
  draw: Draw
  /** Answers the card with text from the message box. Returns false if the card doesn't take it. */
  answer(text: string): boolean
  /** The question that the card shows; a plan has none. */
  question?(): AskQuestion | undefined
}
/** null skips the card. */
type Send = (response: AskResponse | null) => void

/**
 * Each piece is optional: a blank chip, text or position adds no element.
 */
function head(chip: string, text: string | null, position: string | null): HTMLElement {
  const line = el('div', 'ahead')
  if (chip) line.append(el('span', 'pill brand', chip))
  if (text) line.append(el('span', null, text))
  if (position) line.append(el('span', 'astep', position))
  return line
}

function textField({ secret, question }: AskQuestion): HTMLInputElement {
  const field = el('input', 'afield')
  field.type = secret ? 'password' : 'text'
  field.placeholder = secret ? '비공개로 입력해 주세요' : '직접 입력'
  field.autocomplete = 'off'
  field.ariaLabel = `${question} ${field.placeholder}`
  return field
}

function commandBlock(command: string): HTMLElement {
  const block = el('pre', 'acommand', command)
  // So that a long one can be scrolled by keyboard.
  block.tabIndex = 0
  return block
}

/** Asks the agent's questions one at a time. */
function questionCard(
  element: HTMLElement,
  { questions }: AskRequest & { kind: 'question' },
  send: Send,
  onStep: () => void,
) {
  // Replaced by a new object at each step, never changed in place, so that comparing references
  // tells whether an answer counted.
  let progress: AskProgress = { step: 0, answers: {} }
  // Labels chosen in the current multiple-choice question, in the order of the clicks. They are
  // cleared when the next question is drawn.
  let picked: string[] = []

  function answer(values: string[]) {
    const next = askNextStep({ kind: 'question', questions }, progress, values)
    if (next.response) {
      // The progress stays at the last question here; the card remains as it is until the item's
      // status changes.
      send(next.response)
    } else if (next.progress !== progress) {
      progress = next.progress
      picked = []
      // Read before drawing, because `draw` removes the focused control and the focus with it. The
      // focus moves on only if it was inside the card, so someone typing elsewhere is not
      // interrupted.
      const hadFocus = element.contains(document.activeElement)
      draw()
      if (hadFocus) element.querySelector<HTMLElement>('.aopt, .afield')?.focus()
      onStep()
    }
  }

  function draw() {
    const question = questions[progress.step]
    if (!question) return
    const { multiSelect, options = [], command } = question
    const field = isOpenQuestion(question) ? textField(question) : null
    const submit = () => {
      const typed = field?.value.trim()
      // Typed words join the picked labels: 'A' picked and ' B ' typed give ['A', 'B']. With
      // neither, nothing is sent and the field gets the focus.
      const values = [...picked, ...(typed ? [typed] : [])]
      if (values.length > 0) answer(values)
      else field?.focus()
    }
    field?.addEventListener('keydown', (event) => {
      // While an input method is composing, as for Korean, Enter confirms the characters and must
      // not submit half a word.
      if (event.key !== 'Enter' || isComposing(event)) return
      event.preventDefault()
      submit()
    })

    const choices = options.map(({ label, description }) => {
      const choice = el('button', 'aopt')
      choice.append(el('span', null, label), ...(description ? [el('small', null, description)] : []))
      if (multiSelect) choice.ariaPressed = 'false'
      choice.addEventListener('click', () => {
        // A single choice answers at once, without the submit button, and leaves out whatever is
        // in the text field.
        if (!multiSelect) {
          answer([label])
          return
        }
        // Options are told apart by label alone, both here and in the answer.
        const isOn = !picked.includes(label)
        picked = isOn ? [...picked, label] : picked.filter((one) => one !== label)
        choice.classList.toggle('on', isOn)
        choice.ariaPressed = String(isOn)
      })
      return choice
    })

    const actions = el('div', 'aact')
    const skip = el('button', 'button ghost', '건너뛰기')
    // Skips the whole request, not just this question: answers already given to earlier ones are
    // not sent.
    skip.addEventListener('click', () => send(null))
    actions.append(skip)
    // Without a field, a single-choice question needs no submit button, since clicking an option
    // already answers it.
    if (multiSelect || field) {
      const isLast = progress.step === questions.length - 1
      const next = el('button', 'button primary', isLast ? '보내기' : '다음')
      next.addEventListener('click', submit)
      actions.append(next)
    }

    // Counts from 1 for the reader: step 0 of three questions shows "1/3". A lone question shows
    // no position.
    const position = questions.length > 1 ? `${progress.step + 1}/${questions.length}` : null
    element.ariaLabel = question.question
    element.replaceChildren(
      ...(question.header || position ? [head(question.header, null, position)] : []),
      el('div', 'aq', question.question),
      ...(command ? [commandBlock(command)] : []),
      ...choices,
      ...(field ? [field] : []),
      actions,
    )
  }

  return {
    draw,
    question: () => questions[progress.step],
    answer(text: string) {
      const question = questions[progress.step]
      // Text that is refused leaves the card unchanged. For a question with a command, only the
      // exact label of an option passes.
      if (!question || !(takesWords(question) || question.options.some(({ label }) => label === text))) return false
      // Options already picked go along with the text; the set keeps a label from appearing twice
      // when the text repeats it.
      answer([...new Set([...picked, text])])
      return true
    },
  }
}

function planCard(element: HTMLElement, plan: string | undefined, send: Send, viewOptions: AnswerViewOptions) {
  // Blank text sends nothing but still counts as taken, so a plan never returns false to the
  // message box.
  const revise = (text: string) => {
    if (text.trim()) send({ approved: false, feedback: text.trim() })
    return true
  }
  function draw() {
    const body = el('div', 'aplan msg agent')
    const feedback = el('textarea', 'afield')
    feedback.rows = 2
    feedback.placeholder = '고칠 점이 있으면 적어 주세요'
    feedback.ariaLabel = feedback.placeholder
    const change = el('button', 'button', '수정 요청')
    change.addEventListener('click', () => {
      if (feedback.value.trim()) revise(feedback.value)
      else feedback.focus()
    })
    const approve = el('button', 'button primary', '이대로 진행')
    approve.addEventListener('click', () => send({ approved: true }))
    const actions = el('div', 'aact')
    actions.append(change, approve)
    element.ariaLabel = PLAN_QUESTION
    element.replaceChildren(
      head('계획', PLAN_QUESTION, null),
      plan ? body : el('p', 'muted', '계획 본문을 받지 못했어요.'),
      feedback,
      actions,
    )
    // A long plan scrolls inside the card; this makes it scrollable by keyboard.
    body.tabIndex = 0
    // Without a plan, `body` was never put into the card, so there is nothing to render into.
    if (plan) createAnswerView(body, viewOptions).update(plan)
  }
  return { draw, answer: revise }
}

/** Shows the agent's request as a card until it is answered, then as one line. */
export function createAskView(
  element: HTMLElement,
  item: AskItem,
  send: Send,
  viewOptions: AnswerViewOptions,
  onStep: () => void,
): AskView {
  // The request is read once, while the status and answer text are read from the item at each
  // draw; updates must therefore change this same item.
  const { request } = item
  const card: AskView =
    request.kind === 'plan'
      ? planCard(element, request.plan, send, viewOptions)
      : questionCard(element, request, send, onStep)
  element.role = 'group'
  let isOpen = false

  return {
    answer: card.answer,
    question: card.question,
    draw() {
      // Repeated draws while pending leave the open card alone; rebuilding it would discard typed
      // text and the marks on picked options.
      if (item.status === 'pending') {
        // The card keeps its own progress; the item doesn't change until it ends.
        if (!isOpen) card.draw()
        isOpen = true
        element.className = 'ask'
        return
      }
      // Has to be read before the children are replaced, after which the focused control is gone.
      const hadFocus = element.contains(document.activeElement)
      const isAnswered = item.status === 'answered'
      // The stored line comes first; the fallbacks cover an answer without text and a card that
      // ended unanswered.
      const text = item.answerText || (isAnswered ? '답했어요' : unansweredText(request))
      element.className = 'ask-done'
      element.ariaLabel = null
      element.replaceChildren(icon(isAnswered ? 'check' : 'close'), el('span', null, text))
      if (!hadFocus) return
      // The control that had the focus was removed: the next Tab continues from here, not from the top of the page.
      element.tabIndex = -1
      // The -1 above lets a script focus the element without making it a Tab stop, and
      // `preventScroll` keeps the page from jumping to it.
      element.focus({ preventScroll: true })
    },
  }
}

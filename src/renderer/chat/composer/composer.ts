import { type AppState, FAILED_STATUSES } from '../../../shared/app-state.js'
import { messageOf } from '../../../shared/message-of.js'
import { type CardDraft, isSimilarPrompt } from '../../../shared/task-cards.js'
import { agentStatusText, statusTone } from '../../shared/agent-status.js'
import { byId, label, setText } from '../../shared/elements.js'
import { icon } from '../../shared/icons.js'
import type { Conversation } from '../conversation.js'
import { createListeners } from '../listeners.js'
import type { Notices } from '../notices.js'
import { createAttachmentChips } from './attachment-chips.js'
import { type AttachmentState, createAttachments, screenReadLabel } from './attachments.js'
import { composerAction } from './composer-action.js'
import { createDraft } from './draft.js'
import { bindFileDrop, pastedFiles } from './file-drop.js'
import { createPageReference } from './page-reference.js'
import { createSendQueue } from './send-queue.js'

/** Whoever clicks within this time after a turn has ended has aimed at the stop button. */
const AIM_MS = 500

const QUESTION_CAME = '질문이 왔어요. 쓰던 글이 그 답이면 Enter를 한 번 더 눌러 주세요.'
const PLACEHOLDERS = { words: '질문에 답을 적어 보내도 돼요', choice: '카드에서 먼저 골라 주세요' }

/** What a suggestion leaves for the user to fill in: "{기간}". */
const PLACEHOLDER = /\{[^{}\n]+\}/

/** The composer: the message box, the attachments, and the buttons that send and stop. */
export function createComposer(conversation: Conversation, notices: Notices, agent: typeof window.agent) {
  const notice = notices.show
  const form = byId('form', HTMLFormElement)
  const input = byId('input', HTMLTextAreaElement)
  const attachButton = byId('attachBtn', HTMLButtonElement)
  const lookButton = byId('lookBtn', HTMLButtonElement)
  const sendButton = byId('sendBtn', HTMLButtonElement)
  const filePath = (file: File) => agent.filePath(file)
  /** The agent takes messages, now or as soon as it has started. */
  let isOpen = false
  /** Enter was pressed before the page had its conversation. */
  let isEntered = false
  let isBlurred = false
  let endedAt = Number.NEGATIVE_INFINITY
  let cardDraft: CardDraft | null = null
  let placeholder: string | null = null
  /** The message box holds dictated text. */
  let isDictated = false
  /** The suggestion in the message box, as long as the user hasn't changed it. */
  let suggestion = ''
  /** The only text that answers a question which came while the user was writing something else. Null: any text does. */
  let confirmed: { text: string; since: number } | null = null
  const draft = createDraft(input, agent, conversation.asksForSecret)
  const dictationListeners = createListeners()

  // The message may have gone without the file before anybody has read why.
  const attachments = createAttachments(drawAttachments, notices.keep, { filePath })
  const chips = createAttachmentChips(byId('attachments'), {
    remove: attachments.remove,
    stopScreenRead: () => attachments.setScreenRead(false),
    leave: () => input.focus(),
  })
  const pageReference = createPageReference(
    byId('browserContext'),
    { changed: attachments.setBrowserContext, notice },
    agent,
  )
  const sendQueue = createSendQueue(conversation, notices, agent, (messages) => {
    // What is being written now takes precedence. The messages stay in the conversation.
    if (input.value || !attachments.isEmpty) return
    // Not by `edit`, which takes the focus: the user may be in the terminal.
    input.value = messages.map(({ text }) => text).join('\n\n')
    input.dispatchEvent(new Event('input'))
    for (const { payload, screen } of messages.map(({ content }) => content)) {
      for (const attachment of payload) attachments.addAttachment(attachment)
      if (screen) attachments.setScreenRead(true)
    }
  })

  /** Resolves when all files are read that have been pasted or dropped: they belong to the message that is sent next. */
  let filesAdded: Promise<unknown> = Promise.resolve()
  function addFiles(files: File[]) {
    filesAdded = Promise.all([filesAdded, attachments.addFiles(files)])
    input.focus()
  }

  let attached = 0
  function drawAttachments(state: AttachmentState) {
    const added = state.pending.length > attached && state.pending.at(-1)
    attached = state.pending.length
    if (added) conversation.announce(`${added.name} 파일을 첨부했어요.`)
    chips.draw(state)
    lookButton.ariaPressed = String(state.screenRead)
    lookButton.ariaLabel = screenReadLabel(state)
    lookButton.title = state.browserContext
      ? '연결된 업무 페이지를 읽어요. 보내면 한 번만 적용돼요.'
      : '화면 읽기를 켜고 꺼요. 보내면 한 번만 적용돼요.'
  }

  function drawControls() {
    const { busy } = conversation
    attachButton.disabled = lookButton.disabled = !isOpen
    sendButton.disabled = !isOpen && !busy
    if (sendButton.classList.contains('stop') === busy && sendButton.title) return
    sendButton.classList.toggle('stop', busy)
    label(sendButton, busy ? '중지' : '보내기')
    sendButton.replaceChildren(icon(busy ? 'square' : 'arrow-up'))
  }

  /** Focuses the message box, unless the user works in another view, reads the conversation or has a menu open. */
  function takeFocus() {
    const { activeElement } = document
    const isFree = activeElement === document.body || activeElement?.closest('#form, header, .ask-done')
    if (!isBlurred && isFree) input.focus()
  }

  function drawPlaceholder() {
    const waitsFor = conversation.waitsFor()
    input.placeholder = placeholder ?? (waitsFor ? PLACEHOLDERS[waitsFor] : '무엇을 도와드릴까요?')
  }

  /** Replaces the text from `start` on, as typing would: Ctrl+Z brings it back. */
  function edit(text: string, start = 0) {
    input.focus()
    if (start === input.value.length && !text) return
    input.setSelectionRange(start, input.value.length)
    document.execCommand(text ? 'insertText' : 'delete', false, text)
  }

  /** Suggests a message. What the user has written stays above it. */
  function prefill(text: string) {
    const own = input.value === suggestion ? '' : input.value.trimEnd()
    const start = own ? input.value.length : 0
    edit(own ? `\n\n${text}` : text, start)
    suggestion = own ? '' : input.value
    const blank = PLACEHOLDER.exec(input.value.slice(start))
    if (blank) input.setSelectionRange(start + blank.index, start + blank.index + blank[0].length)
  }

  async function submit(steers: boolean) {
    const text = input.value.trim()
    isEntered = conversation.transcript.conversationId === null
    if (!isOpen) return
    const wasDictated = isDictated
    edit('')
    const card = cardDraft && isSimilarPrompt(cardDraft.prompt, text) ? cardDraft : null
    cardDraft = null
    await filesAdded
    if (!text && attachments.isEmpty) return
    sendQueue.submit(text, { ...attachments.takeAttachments(), card }, { steers })
    if (wasDictated) dictationListeners.emit()
  }

  function dictate(text: string, { sends }: { sends: boolean }) {
    const written = input.value.trimEnd()
    edit(written ? ` ${text}` : text, written.length)
    isDictated = true
    if (sends && !conversation.busy) submit(false)
  }

  function answer() {
    const text = input.value.trim()
    const now = performance.now()
    // Whoever presses Enter again at once, or writes on, hasn't read the notice.
    if (text && confirmed && (text !== confirmed.text || now - confirmed.since < 1_000)) {
      notice(QUESTION_CAME)
      if (text !== confirmed.text) confirmed = { text, since: now }
    } else if (text && conversation.answer(text)) edit('')
    // Queued, "yes" would answer whatever the agent asks at the end of its turn.
    else if (conversation.waitsFor() === 'choice') notice(PLACEHOLDERS.choice)
    else submit(false)
  }

  input.addEventListener('keydown', (event) => {
    const asking = conversation.transcript.pendingAsk() !== null
    const action = composerAction(event, { busy: conversation.busy, asking })
    if (action === 'none' || action === 'newline') return
    event.preventDefault()
    if (action === 'answer') answer()
    else submit(action === 'steer')
  })
  input.addEventListener('input', () => {
    isEntered = false
    if (input.value) return
    isDictated = false
    confirmed = null
  })
  for (const type of ['blur', 'focus']) {
    window.addEventListener(type, () => {
      isBlurred = type === 'blur'
      takeFocus()
    })
  }
  input.addEventListener('paste', (event) => {
    const files = event.clipboardData ? pastedFiles(event.clipboardData, filePath) : []
    if (files.length === 0) return
    event.preventDefault()
    addFiles(files)
  })
  form.addEventListener('submit', (event) => {
    event.preventDefault()
    if (conversation.busy) sendQueue.cancelTurn()
    else if (performance.now() - endedAt > AIM_MS) submit(false)
  })
  attachButton.addEventListener('click', async () => {
    try {
      for (const file of await agent.pickFiles()) attachments.addAttachment(file)
    } catch (error) {
      notice(messageOf(error), true)
    }
    input.focus()
  })
  lookButton.addEventListener('click', () => {
    attachments.setScreenRead(!attachments.state.screenRead)
    input.focus()
  })
  // The app asks before it closes an unused task. The page's own navigations must not wait.
  window.addEventListener('beforeunload', (event) => event.isTrusted || attachments.isEmpty || event.preventDefault())
  bindFileDrop(document.body, () => isOpen, addFiles)
  agent.onPrefill(prefill)
  conversation.onAskChange(() => {
    drawPlaceholder()
    for (const text of [QUESTION_CAME, PLACEHOLDERS.choice]) notices.end(text)
    // A plan is only sent back by words, and a permission takes none but its own.
    const isQuestion = conversation.transcript.pendingAsk()?.request.kind === 'question'
    confirmed = input.value && isQuestion && conversation.waitsFor() === 'words' ? { text: '', since: 0 } : null
  })
  conversation.onOpenReference(pageReference.selectBrowserReference)
  conversation.onRestore(sendQueue.restoreQueue)
  conversation.onTurnStart(drawControls)
  conversation.onTurnEnd(() => {
    endedAt = performance.now()
    drawControls()
    takeFocus()
  })

  drawAttachments(attachments.state)
  drawControls()
  takeFocus()

  return {
    draw(state: AppState) {
      const wasOpen = isOpen
      // A message that is written earlier would be lost when a stored conversation is restored.
      isOpen = conversation.transcript.conversationId !== null && !FAILED_STATUSES.includes(state.agent.status)
      draft.open(state)
      // States that need an action of the user have a card of their own.
      setText(byId('agentState'), statusTone(state.agent.status) === 'warn' ? agentStatusText(state) : '')
      sendQueue.follow({ status: state.agent.status, isRunning: state.turn.running })
      drawControls()
      if (isOpen && !wasOpen && !conversation.busy) takeFocus()
      // The event that restores a stored conversation is already in the queue.
      if (isOpen && isEntered) setTimeout(() => isEntered && submit(false))
    },
    prefill,
    /** The next message counts as this card's, unless it has been edited beyond recognition. */
    setCardDraft(draft: CardDraft | null) {
      cardDraft = draft
    },
    focus: () => input.focus(),
    /** Replaces the placeholder of the empty message box; null restores the usual one. */
    setPlaceholder(text: string | null) {
      placeholder = text
      drawPlaceholder()
    },
    /** Appends recognised speech to the message. With `sends` it is sent at once, unless a turn runs. */
    dictate,
    /** A message with dictated text was sent or queued; it is the transcript's last item. */
    onDictationSent: dictationListeners.add,
    sendQueue,
  }
}

export type Composer = ReturnType<typeof createComposer>

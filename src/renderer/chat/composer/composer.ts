import type { AppState } from '../../../shared/app-state.js'
import { messageOf } from '../../../shared/message-of.js'
import { type CardDraft, isSimilarPrompt } from '../../../shared/task-cards.js'
import { agentStatusText, statusTone } from '../../shared/agent-status.js'
import { byId, label } from '../../shared/elements.js'
import { icon } from '../../shared/icons.js'
import type { Conversation } from '../conversation.js'
import { createListeners } from '../listeners.js'
import { createAttachmentChips } from './attachment-chips.js'
import { type AttachmentState, createAttachments } from './attachments.js'
import { composerAction } from './composer-action.js'
import { bindFileDrop, pastedFiles } from './file-drop.js'
import { createPageReference } from './page-reference.js'
import { createSendQueue } from './send-queue.js'

/** Key of the unsent text in the session storage, from which it is restored after a reload. */
const DRAFT = 'draft'

/** The composer: the message box, the attachments, and the buttons that send and stop. */
export function createComposer(
  conversation: Conversation,
  notice: (text: string, warn?: boolean) => void,
  agent: typeof window.agent,
) {
  const form = byId('form', HTMLFormElement)
  const input = byId('input', HTMLTextAreaElement)
  const attachButton = byId('attachBtn', HTMLButtonElement)
  const lookButton = byId('lookBtn', HTMLButtonElement)
  const sendButton = byId('sendBtn', HTMLButtonElement)
  const filePath = (file: File) => agent.filePath(file)
  let ready = false
  let isBlurred = false
  let cardDraft: CardDraft | null = null
  let placeholder: string | null = null
  /** The message box holds dictated text. */
  let isDictated = false
  const dictationListeners = createListeners()

  const attachments = createAttachments(drawAttachments, notice, { filePath })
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
  const sendQueue = createSendQueue(conversation, notice, agent)

  function drawAttachments(state: AttachmentState) {
    chips.draw(state)
    lookButton.ariaPressed = String(state.screenRead)
    const refersToPage = !byId('browserContext').hidden
    lookButton.ariaLabel = refersToPage ? '페이지 읽기' : '화면 읽기'
    lookButton.title = refersToPage
      ? '연결된 업무 페이지를 읽어요. 보내면 한 번만 적용돼요.'
      : '화면 읽기를 켜고 꺼요. 보내면 한 번만 적용돼요.'
  }

  function drawControls() {
    const { busy } = conversation
    input.disabled = attachButton.disabled = lookButton.disabled = !ready
    sendButton.disabled = !ready && !busy
    if (sendButton.classList.contains('stop') === busy && sendButton.title) return
    sendButton.classList.toggle('stop', busy)
    label(sendButton, busy ? '중지' : '보내기')
    sendButton.replaceChildren(icon(busy ? 'square' : 'arrow-up'))
  }

  /** Focuses the message box, unless the user works in another view, reads the conversation or has a menu open. */
  function takeFocus() {
    const { activeElement } = document
    const isFree = activeElement === document.body || activeElement?.closest('form, header, .ask-done')
    if (ready && !isBlurred && isFree) input.focus()
  }

  function drawPlaceholder() {
    const asks = conversation.transcript.pendingAsk() !== null
    input.placeholder = placeholder ?? (asks ? '질문에 답을 적어 보내도 돼요' : '무엇을 도와드릴까요?')
  }

  function write(text: string) {
    input.value = text
    isDictated = false
    keepDraft()
  }
  const keepDraft = () => sessionStorage.setItem(DRAFT, input.value)

  function prefill(text: string) {
    write(text)
    input.focus()
  }

  function submit(steers: boolean) {
    const text = input.value.trim()
    if (!ready || (!text && attachments.isEmpty)) return
    const wasDictated = isDictated
    write('')
    const card = cardDraft && isSimilarPrompt(cardDraft.prompt, text) ? cardDraft : null
    cardDraft = null
    sendQueue.submit(text, { ...attachments.takeAttachments(), card }, { steers })
    if (wasDictated) dictationListeners.emit()
  }

  function dictate(text: string, { sends }: { sends: boolean }) {
    const written = input.value.trimEnd()
    prefill(written ? `${written} ${text}` : text)
    isDictated = true
    if (sends && !conversation.busy) submit(false)
  }

  function answer() {
    const text = input.value.trim()
    if (!text) return
    write('')
    conversation.answer(text)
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
    if (!input.value) isDictated = false
    keepDraft()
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
    attachments.addFiles(files)
  })
  form.addEventListener('submit', (event) => {
    event.preventDefault()
    if (conversation.busy) sendQueue.cancelTurn()
    else submit(false)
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
  bindFileDrop(
    document.body,
    () => ready,
    (files) => {
      attachments.addFiles(files)
      input.focus()
    },
  )
  agent.onPrefill(prefill)
  conversation.onAskChange(drawPlaceholder)
  conversation.onOpenReference(pageReference.selectBrowserReference)
  conversation.onRestore(sendQueue.restoreQueue)
  conversation.onTurnStart(drawControls)
  conversation.onTurnEnd(() => {
    drawControls()
    takeFocus()
  })

  input.value = sessionStorage.getItem(DRAFT) ?? ''
  drawAttachments(attachments.state)
  drawControls()

  return {
    draw(state: AppState) {
      const wasReady = ready
      ready = state.agent.status === 'ready'
      // States that need an action of the user have a card of their own.
      byId('agentState').textContent = statusTone(state.agent.status) === 'warn' ? agentStatusText(state) : ''
      sendQueue.follow({ isReady: ready, isRunning: state.turn.running })
      drawControls()
      if (ready && !wasReady && !conversation.busy) takeFocus()
    },
    /** Replaces the text of the message box and focuses it. */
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

import './voice.css'
import { messageOf } from '../../../shared/message-of.js'
import { byId, label } from '../../shared/elements.js'
import { isComposing } from '../../shared/keyboard.js'
import type { ChatPage } from '../chat-page.js'
import { createReadAloud } from './read-aloud.js'
import { type Recording, record } from './recorder.js'
import { createVoiceBar, type VoiceState } from './voice-bar.js'

const MIC_LABELS = { idle: '음성으로 입력해요', rec: '다시 누르면 받아써요', busy: '받아쓰는 중…' }
const NO_PERMISSION = '마이크 권한이 필요해요. 시스템 설정의 개인정보 보호 > 마이크에서 Wrenfield를 켜 주세요.'
const NO_MICROPHONE = '마이크를 열지 못했어요. 다른 앱이 쓰고 있는지 확인해 주세요.'

/** Dictation into the message box, and reading the answer aloud. */
export function addVoice(page: ChatPage) {
  const { agent, composer, notice } = page
  const { voice } = window
  const micButton = byId('micBtn', HTMLButtonElement)
  let micState: VoiceState = 'idle'
  let recording: Recording | null = null
  let isCancelled = false
  /** Who is signed in. */
  let member: string | null = null
  let isHidden = false
  /** The chat was hidden during this dictation. */
  let wasHidden = false
  const { showVoiceBar, animateWave } = createVoiceBar(composer.setPlaceholder, finishDictation)
  const { stopReading } = createReadAloud(page, () => micState === 'idle' && !isHidden)

  function setMic(state: VoiceState) {
    micState = state
    label(micButton, MIC_LABELS[state])
    micButton.disabled = state === 'busy' || (state === 'idle' && page.getState()?.agent.status !== 'ready')
  }

  function finishDictation(cancels: boolean) {
    isCancelled ||= cancels
    if (cancels) recording?.cancel()
    else recording?.stop()
  }

  /** Records until the user or a pause ends it. Returns null when it was cancelled. */
  async function listen(pauseSeconds: number) {
    const access = await voice.micAccess()
    if (!access.ok || !access.value) throw new Error(NO_PERMISSION)
    recording = await record({ pauseSeconds }).catch((error: Error) => {
      // Windows does not ask for permission beforehand: its privacy setting only shows up here.
      throw new Error(error.name === 'NotAllowedError' ? NO_PERMISSION : NO_MICROPHONE)
    })
    if (wasHidden) finishDictation(true)
    setMic('rec')
    showVoiceBar(
      'rec',
      `듣고 있어요 · ${pauseSeconds ? `말을 멈추면 ${pauseSeconds}초 뒤 보내요` : '다 말했으면 ■ 눌러요'}`,
    )
    animateWave(recording)
    const samples = await recording.done
    recording = null
    return isCancelled ? null : samples
  }

  async function dictate() {
    const status = await voice.status()
    if (!status.ok) return notice(status.error, true)
    const { models, settings } = status.value
    if (!models.stt.installed) {
      notice('설정 > 음성에서 음성 인식 모델을 먼저 내려받아 주세요.', true)
      return void (await agent.openSettings('voice'))
    }
    const samples = await listen(settings.pauseBeforeSend)
    if (!samples) return
    setMic('busy')
    showVoiceBar('busy', '받아쓰는 중…')
    const recognised = await voice.transcribe(samples)
    if (isCancelled) return
    if (!recognised.ok) notice(recognised.error, true)
    else if (!recognised.value) notice('말소리를 알아듣지 못했어요. 다시 말해 주세요.')
    else composer.dictate(recognised.value, { sends: settings.pauseBeforeSend > 0 && !wasHidden })
  }

  async function startDictation() {
    wasHidden = isCancelled = false
    stopReading()
    page.endNotice()
    setMic('busy')
    composer.focus()
    await dictate().catch((error) => notice(messageOf(error), true))
    showVoiceBar('idle')
    setMic('idle')
    composer.focus()
  }

  micButton.addEventListener('click', () => micState === 'idle' && startDictation())
  // Registered before every other listener: Enter must not send, and Esc must not stop a running turn.
  window.addEventListener(
    'keydown',
    (event) => {
      if ((event.key !== 'Enter' && event.key !== 'Escape') || isComposing(event)) return
      // Nor may a second Enter send the message before the dictated words are in it.
      if (!recording && !(micState === 'busy' && event.key === 'Enter' && event.target === byId('input'))) return
      event.preventDefault()
      event.stopPropagation()
      if (!event.repeat) finishDictation(event.key === 'Escape')
    },
    { capture: true },
  )
  // While the chat is hidden, the microphone is released, and nothing is read that couldn't be stopped. What was recorded
  // so far waits in the message box.
  agent.onTaskCardVisibilityChanged((isVisible) => {
    isHidden = !isVisible
    if (isVisible) return
    stopReading()
    wasHidden = true
    finishDictation(false)
  })
  page.onState(({ memberId }) => {
    // What she has said is nobody else's.
    if (member !== null && memberId !== member) finishDictation(true)
    member = memberId
    setMic(micState)
  })
  setMic('idle')
}

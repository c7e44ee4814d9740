/*
 * Runs the voice tab: model downloads, the dictation and read-aloud settings, and a spoken
 * preview. The last status fetched is the shared state that the draw functions read, and they do
 * nothing until refresh has stored a first one. Button presses and finished downloads end in
 * another refresh, while progress events patch the status in place between refreshes.
 */
import { changeDetector } from '../../../shared/change-detector.js'
import {
  PAUSES,
  SPEEDS,
  type VoiceModelKind,
  type VoiceModelStatus,
  type VoiceProgress,
  type VoiceSettings,
  type VoiceStatus,
} from '../../../shared/voice.js'
import { answerOf } from '../../shared/answer-of.js'
import { byId, el } from '../../shared/elements.js'
import { icon } from '../../shared/icons.js'
import { isPlaying, play, stop } from '../../shared/voice-playback.js'
import { whileBusy } from '../../shared/while-busy.js'
import { optionsOf } from '../choice-select.js'
import { button, group, pill } from '../controls.js'

const LANGUAGES: [VoiceSettings['language'], string][] = [
  ['auto', '자동'],
  ['ko', '한국어'],
  ['en', '영어'],
  ['ja', '일본어'],
  ['zh', '중국어'],
  ['es', '스페인어'],
  ['fr', '프랑스어'],
  ['de', '독일어'],
  ['vi', '베트남어'],
]
const POLL_MS = 1_000
const PREVIEW = '안녕하세요. 렌필드예요. 이 목소리로 답변을 읽어 드릴게요.'

/**
 * Decimal units: 1,530,000,000 bytes gives 1.5 GB and 48,600,000 gives 49 MB.
 */
const sizeText = (bytes: number) => (bytes >= 1e9 ? `${(bytes / 1e9).toFixed(1)} GB` : `${Math.round(bytes / 1e6)} MB`)
/**
 * The first letter selects the label and the rest is the number, so F2 reads as female voice 2.
 * Any other first letter is labelled male.
 */
const voiceName = (id: string) => `${id.startsWith('F') ? '여성' : '남성'} 음성 ${id.slice(1)}`

/** One speech model. Its button stays the same element, so that progress never replaces it during a click. */
function createModelCard(kind: VoiceModelKind, onPress: () => unknown) {
  const [name, size, note] = [el('b'), el('span', 'sub'), el('span', 'hint')]
  const title = kind === 'stt' ? '음성 인식' : '답변 음성'
  const bar = Object.assign(el('progress'), { ariaLabel: `${title} 모델 내려받기` })
  const action = button('', '', onPress)
  const changed = changeDetector()
  const element = group(
    'section',
    'card voice-model',
    group('span', 'name sub', icon(kind === 'stt' ? 'microphone' : 'speaker'), title),
    group('span', 'name', name, kind === 'tts' && pill('추천', 'brand')),
    size,
    group('div', 'model-footer', note, action, bar),
  )
  element.ariaLabel = title

  return {
    element,
    // Called for every progress event. Text and bar are updated each time, the button only when
    // what it offers may have changed.
    draw({ downloading, installed, bytes, ...model }: VoiceModelStatus, supported: boolean, progress?: VoiceProgress) {
      name.textContent = model.name
      size.textContent = `이 컴퓨터에서 · ${sizeText(bytes)}`
      bar.hidden = !downloading
      // A missing or zero total removes the value, which makes the bar indeterminate and avoids a
      // division by zero.
      if (progress?.total) bar.value = progress.received / progress.total
      else bar.removeAttribute('value')
      if (!downloading)
        note.textContent = installed ? '설치됨 · 인터넷 없이 돌아가요' : `다운로드 크기: ${sizeText(bytes)}`
      else
        note.textContent = progress
          ? `내려받는 중 ${sizeText(progress.received)} / ${sizeText(progress.total)}`
          : '내려받는 중…'
      // A change in received bytes alone stops here, so the button's icon and label are not
      // rebuilt while the user may be pressing them.
      if (!changed(downloading, installed, supported)) return
      const missing = !downloading && !installed
      action.replaceChildren(...(missing ? [icon('download'), '다운로드'] : [downloading ? '멈추기' : '삭제']))
      action.classList.toggle('primary', missing)
      // Lack of support blocks only a new download; stopping one and deleting an installed model
      // stay possible.
      action.disabled = missing && !supported
    },
  }
}

/** The speech models and the settings of dictation and reading aloud. */
export function createVoiceTab() {
  const { voice } = window
  const language = byId('voiceLanguage', HTMLSelectElement)
  const readAloud = byId('readAloud', HTMLInputElement)
  const voiceChoice = byId('voiceChoice', HTMLSelectElement)
  const pause = byId('voicePause', HTMLSelectElement)
  const preview = byId('voicePreview', HTMLButtonElement)
  let status: VoiceStatus | null = null
  let poll: number | undefined
  // Filled by progress events in this window and emptied when the download request is answered. A
  // downloading model without an entry here is one that refresh has to poll.
  const progress: Partial<Record<VoiceModelKind, VoiceProgress>> = {}

  const cards = (['stt', 'tts'] as const).map((kind) => ({ kind, ...createModelCard(kind, () => press(kind)) }))
  const speeds = SPEEDS.map((speed) => ({ speed, element: button(`${speed}×`, '', () => save({ speed })) }))

  function report(answer: { ok: boolean; error?: string }) {
    byId('voiceAlert').textContent = answer.ok ? '' : answer.error || '음성 기능이 실패했어요.'
  }

  function drawCards() {
    if (!status) return
    for (const { kind, draw } of cards) draw(status.models[kind], status.supported, progress[kind])
  }
  function drawSettings() {
    if (!status) return
    const { settings } = status
    language.value = settings.language
    readAloud.checked = settings.readAloud
    voiceChoice.value = settings.voice
    pause.value = String(settings.pauseBeforeSend)
    for (const { speed, element } of speeds) element.ariaPressed = String(speed === settings.speed)
  }

  // Fetches the status and redraws everything. A failed answer is reported and leaves the last
  // status and the drawn controls as they were.
  async function refresh() {
    const answer = await answerOf(voice.status())
    if (!answer.ok) return report(answer)
    // A null status marks the first success, so the cards, speed buttons and voice options are
    // appended only once.
    if (!status) {
      report(answer)
      byId('voiceModels').append(...cards.map(({ element }) => element))
      byId('voiceSpeeds').append(...speeds.map(({ element }) => element))
      voiceChoice.append(...optionsOf(answer.value.voices.map((id) => [id, voiceName(id)])))
    }
    status = answer.value
    byId('voiceUnsupported').hidden = status.supported
    drawCards()
    drawSettings()
    // This window receives no events of a download that an earlier settings window started, so it polls.
    clearTimeout(poll)
    const { models } = status
    // Once a progress event has arrived for each running download, no further poll is scheduled.
    if (cards.some(({ kind }) => models[kind].downloading && !progress[kind]))
      poll = window.setTimeout(refresh, POLL_MS)
  }

  // The same button cancels, removes or downloads, depending on the model's state at the time of
  // the press. A second press can arrive while the first still awaits its download, and then takes
  // the cancel branch.
  async function press(kind: VoiceModelKind) {
    const model = status?.models[kind]
    if (!model) return
    if (model.downloading) await answerOf(voice.cancelDownload(kind))
    else if (model.installed) report(await answerOf(voice.remove(kind)))
    else {
      // Clears the message of an earlier failure before the new attempt.
      report({ ok: true })
      // Set ahead of the answer, so the button offers to stop right away.
      model.downloading = true
      drawCards()
      const answer = await answerOf(voice.download(kind))
      // Otherwise a later download would start out showing the numbers of this one.
      delete progress[kind]
      if (!answer.ok) report(answer)
    }
    await refresh()
  }

  // Sends just the changed fields and stores the settings that come back. After a failure the
  // stored settings are unchanged, so drawing them puts the control back to its former value.
  async function save(patch: Partial<VoiceSettings>) {
    const answer = await answerOf(voice.setSettings(patch))
    report(answer)
    if (answer.ok && status) status.settings = answer.value
    drawSettings()
  }

  voice.onProgress((event) => {
    // Events that arrive before the first status are dropped, since there is no model to update
    // yet.
    const model = status?.models[event.kind]
    if (!model) return
    progress[event.kind] = event
    model.downloading = !event.done
    // The end of a download needs a full refresh, because the event does not say whether the model
    // is now installed.
    if (event.done) void refresh()
    else drawCards()
  })

  language.append(...optionsOf(LANGUAGES))
  // A pause of 0 seconds is listed as off.
  pause.append(...optionsOf(PAUSES.map((seconds) => [String(seconds), seconds ? `${seconds}초` : '끔'])))
  language.addEventListener('change', () => save({ language: LANGUAGES[language.selectedIndex]?.[0] }))
  readAloud.addEventListener('change', () => save({ readAloud: readAloud.checked }))
  voiceChoice.addEventListener('change', () => save({ voice: voiceChoice.value }))
  pause.addEventListener('change', () => save({ pauseBeforeSend: Number(pause.value) }))
  preview.addEventListener('click', async () => {
    // While audio is playing, the preview button works as a stop button.
    if (isPlaying()) return stop()
    const answer = await whileBusy(preview, () => answerOf(voice.speak(PREVIEW, { voice: voiceChoice.value })))
    report(answer)
    // A successful answer may carry no audio, and then nothing is played.
    if (answer.ok && answer.value) await play(answer.value.pcm, answer.value.sampleRate)
  })

  return { refresh }
}

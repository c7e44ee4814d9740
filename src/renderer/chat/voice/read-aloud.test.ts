import { expect, test } from 'vitest'
import { openChatPage } from '../../../../test/support/chat-bench.js'
import { usePageBench } from '../../../../test/support/page-bench.js'
import { SILENT_MICROPHONE } from '../../../../test/support/page-scenes.js'

const bench = usePageBench()

const NOTE_PLAYBACKS = `{
  globalThis.playbacks = 0
  AudioBufferSourceNode.prototype.start = () => void playbacks++
}`

test('a long answer can be stopped while its speech is still being made', async () => {
  const ok = (value: unknown) => () => ({ ok: true, value })
  const installed = { installed: true }
  const settings = { readAloud: true, pauseBeforeSend: 0 }
  let finishSpeech: (answer: object) => void = () => {}
  const { page, send, called, input } = await openChatPage(bench, {
    answers: {
      'voice.status': ok({ models: { stt: installed, tts: installed }, settings }),
      'voice.micAccess': ok(true),
      'voice.transcribe': ok('매출 알려 줘'),
      'voice.speak': () => new Promise((done) => (finishSpeech = done)),
      async 'agent.send'() {
        const content = { type: 'text', text: '매출은 342건이에요.' }
        await send('agent.onUpdate', { update: { sessionUpdate: 'agent_message_chunk', content } })
        return { stopReason: 'end_turn' }
      },
    },
  })
  await page.evaluate(SILENT_MICROPHONE)
  await page.evaluate(NOTE_PLAYBACKS)
  const stopButton = page.getByRole('button', { name: '읽기 멈추기' })
  async function ask() {
    await page.getByRole('button', { name: '음성으로 입력해요' }).click()
    await page.getByText('듣고 있어요 ·').waitFor()
    await page.keyboard.press('Enter')
    await expect.poll(() => input.inputValue()).toBe('매출 알려 줘')
    await page.keyboard.press('Enter')
    await called('voice.speak')
    await stopButton.waitFor()
  }
  const speech = { ok: true, value: { pcm: [0.1, 0.1], sampleRate: 24_000 } }
  await ask()
  await page.keyboard.press('Escape')
  await stopButton.waitFor({ state: 'hidden' })
  finishSpeech(speech)
  await ask()
  expect(await page.evaluate('playbacks')).toBe(0)
  finishSpeech(speech)
  await expect.poll(() => page.evaluate('playbacks')).toBe(1)
})

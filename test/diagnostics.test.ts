import { expect, it } from 'vitest'
import { ask, send, untilReady } from './support/chat-page.js'
import { startSampleApp } from './support/sample-app.js'

it('sends a turn redacted, and after a kill the turn that was cut off', async () => {
  const { app, chat, shop, restart } = await startSampleApp()
  const arrived = async (reason: string) => {
    const find = () => shop.diagnostics.find((batch) => batch.reason === reason)
    await expect.poll(find, { timeout: 90_000 }).toBeDefined()
    return JSON.stringify(find())
  }
  await ask(chat, '안녕 sk-ant-12345678')
  const turn = await arrived('turn')
  expect(turn).toMatch(/user\.message.*안녕 sk-\[REDACTED\].*session\.update.*turn\.end/)
  expect(turn).not.toContain('12345678')

  await send(chat, '쓰다가 멈춰 줘')
  await chat.getByText('여기까지 쓰고').waitFor()
  app.process.kill('SIGKILL')
  await app.exited
  const next = await restart()
  // The end of a turn starts an upload.
  await untilReady(next.chat, 'connected')
  await ask(next.chat, '안녕')
  expect(await arrived('recovered')).toMatch(/"crashed":true.*쓰다가 멈춰 줘/)
}, 240_000)

/*
 * Plays Electron's part with a bare emitter: the tests emit its internal dialog events and check
 * which box is requested, what answer goes back and which events are passed on. The original
 * listener has to be attached before `replacePageDialogs` runs, because that call takes over the
 * listeners it finds.
 */
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import { replacePageDialogs } from './electron-dialogs.js'
import type { MessageBoxOptions } from './shell.js'

test("a page's question is in the app's words, and its box goes when somebody else has answered", async () => {
  const contents = new EventEmitter()
  const original = vi.fn()
  contents.on('-run-dialog', original)
  const boxes: MessageBoxOptions[] = []
  // Replaced whenever a box opens, so it answers the latest one.
  let click = (_response: number) => {}
  const closeDialogs = replacePageDialogs(contents, (box) => {
    boxes.push(box)
    return new Promise((resolve) => {
      click = (response) => resolve({ response })
      // An aborted box still resolves, with its cancel button, so the code must tell this from a
      // real click.
      box.signal?.addEventListener('abort', () => click(box.cancelId ?? 0))
    })
  })
  const answer = vi.fn()
  const ask = (messageText: string) =>
    contents.emit(
      '-run-dialog',
      { frame: { url: 'https://shop.test/orders' }, dialogType: 'confirm', messageText },
      answer,
    )
  // An immediate runs after the pending promise callbacks, by which time the answer has been
  // delivered.
  const settled = () => new Promise(setImmediate)

  ask('주문을 취소할까요?')
  expect(boxes[0]).toMatchObject({
    message: 'shop.test의 메시지',
    detail: '주문을 취소할까요?',
    buttons: ['확인', '취소'],
  })
  click(0)
  await settled()
  expect(answer.mock.calls).toEqual([[true, '']])

  ask('정말요?')
  closeDialogs()
  await settled()
  // Still one call, from the first question: the aborted box yields null and sends no answer.
  expect([boxes[1]?.signal?.aborted, answer.mock.calls.length]).toEqual([true, 1])

  // An event of another form is left to Electron.
  contents.emit('-run-dialog', { text: '?' }, answer)
  expect(original).toHaveBeenCalledExactlyOnceWith({ text: '?' }, answer)
})

test("a page's request for a text is reported, also when Electron has refused it with an error", () => {
  const contents = new EventEmitter()
  contents.on('-run-dialog', () => {})
  replacePageDialogs(contents, () => Promise.reject(new Error('No box is shown')))
  const questions: string[] = []
  contents.on('prompt-canceled', (_event, question) => questions.push(question))
  contents.emit('-run-dialog', { frame: null, dialogType: 'prompt', messageText: '반려 사유는?' }, () => {})
  // Matches the pattern for a refused prompt and is reported with an empty question; the next
  // message doesn't match.
  contents.emit('console-message', { message: 'Uncaught Error: prompt() is not supported.' })
  contents.emit('console-message', { message: '주문 3건' })
  expect(questions).toEqual(['반려 사유는?', ''])
})

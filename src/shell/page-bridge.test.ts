import { expect, test, vi } from 'vitest'
import { createInProcessBridge } from '../../test/support/in-process-bridge.js'
import type { Operation, PageRole } from '../shared/bridge/operations.js'
import { BRIDGE, type NoticeName, type RequestName } from '../shared/bridge/tables.js'
import type { ThemeState } from '../shared/theme.js'

const delivered = () => new Promise((resolve) => setImmediate(resolve))

/** Registers every operation of the tables; answers what reached the main process. */
function answerAll({ bridge }: ReturnType<typeof createInProcessBridge>) {
  const reached: string[] = []
  for (const [object, table] of Object.entries(BRIDGE)) {
    for (const [short, operation] of Object.entries<Operation>(table)) {
      // The bridge leaves aliases out of its own map of operations, so a handler under an alias's
      // name would never run.
      if ('aliasOf' in operation) continue
      const name = `${object}.${short}`
      // `push` returns the new length, so this number is also a request's answer: 1 for the first
      // arrival.
      const note = () => reached.push(name)
      if (operation.kind === 'request') bridge.handle(name as RequestName, note as never)
      if (operation.kind === 'notice') bridge.on(name as NoticeName, note as never)
    }
  }
  return reached
}
async function callAll(page: object) {
  for (const operations of Object.values(page)) {
    for (const [name, call] of Object.entries(operations as Record<string, () => unknown>)) {
      if (!name.startsWith('on')) await call?.()
    }
  }
  await delivered()
}

test('every operation of a page has its counterpart in the main process', async () => {
  const line = createInProcessBridge()
  const reached = answerAll(line)
  line.bridge.answerQuery('appearance.get', () => ({}) as ThemeState)
  const missing: string[] = []
  for (const [object, table] of Object.entries(BRIDGE)) {
    for (const [name, operation] of Object.entries<Operation>(table)) {
      if (!('from' in operation)) continue
      // Emptied in place, because the handlers keep writing to this very array.
      reached.length = 0
      const page = line.open(operation.from[0] as PageRole) as unknown as Record<string, Record<string, () => unknown>>
      await page[object]?.[name]?.()
      await delivered()
      // An operation that the page lacks also ends up here, with 0 arrivals, since the optional
      // calls above skip it silently.
      if (reached.length !== 1) missing.push(`${object}.${name}`)
    }
  }
  expect(missing).toEqual([])
})

test('the web page of the shop reaches its own few operations and nothing else', async () => {
  const line = createInProcessBridge()
  const reached = answerAll(line)
  await callAll(line.open('webApp').load())
  expect(reached.filter((name) => !name.startsWith('wrenfieldDesktop.'))).toEqual([])
  // Without this count, the filter above would pass even if nothing had arrived.
  expect(reached).toHaveLength(9)
  reached.length = 0
  await callAll(line.open(null).load())
  await callAll(line.open('chat', { url: 'https://embedded.example/' }).load())
  expect(reached).toEqual([])
})

test('a page without the permission gets the refusal of each operation', async () => {
  const line = createInProcessBridge()
  // `result` gives the table's refusal for a missing handler too. With handlers in place, a failed
  // permission check would show as a number instead.
  answerAll(line)
  const [titlebar, chat, usage] = [line.open('titlebar'), line.open('chat'), line.open('usage')]
  const refused = (error: string) => ({ ok: false, error })
  expect(await titlebar.agent.send('안녕')).toEqual({ error: '채팅에서 요청을 보내 주세요.' })
  expect(await titlebar.agent.requestReview('1')).toEqual({ error: '채팅에서 요청해 주세요.' })
  expect(await usage.agent.listTasks()).toBeNull()
  expect(await usage.agent.openTask('1')).toEqual({ ok: false })
  expect(await chat.agent.browserAction({ type: 'hide' })).toEqual({ ok: false, code: 'invalid_sender' })
  expect(await chat.setup.setTheme('controls', 'dark')).toEqual(refused('설정 창에서 변경해 주세요.'))
  expect(await chat.setup.accountRemove('codex', '1')).toEqual(refused('설정 창에서 변경해 주세요.'))
  // The chat got another text for the same operation: the refusal is a function of the role,
  // called by `refusalOf`.
  expect(await titlebar.setup.accountRemove('codex', '1')).toEqual(refused('설정 또는 채팅 창에서 변경해 주세요.'))
  expect(await usage.voice.status()).toEqual(refused('앱 화면에서만 쓸 수 있어요.'))
})

test('answers, failures and events reach the page in the order in which they left', async () => {
  const { bridge, open } = createInProcessBridge()
  const page = open('chat')
  const seen: unknown[] = []
  const complaint = vi.spyOn(console, 'error').mockReturnValue()
  bridge.handle('agent.steer', (_event, text) => {
    if (text === '실패') throw new Error('설치할 업데이트가 없습니다.')
    bridge.send(page.sender, 'agent.onNotice', '먼저')
    // Runs as a microtask after the handler returns. If `answer` awaited plain results as well,
    // this event would overtake the response.
    void Promise.resolve().then(() => bridge.send(page.sender, 'agent.onNotice', '나중'))
    return { outcome: 'steered', error: undefined }
  })
  page.agent.onNotice((text) => seen.push(text))
  page.agent.onNotice(() => {
    throw new Error('a subscriber fails')
  })
  const end = page.agent.onNotice((text) => seen.push(`${text} 2`))
  await page.agent.steer('가').then((answer) => seen.push(answer))
  await delivered()
  // Strict, so that the key `error` has to arrive even though its value is undefined. The "2"
  // entries show that the throwing subscriber before them stops nobody.
  expect(seen).toStrictEqual(['먼저', '먼저 2', { outcome: 'steered', error: undefined }, '나중', '나중 2'])
  await expect(page.agent.steer('실패')).rejects.toThrow(/^설치할 업데이트가 없습니다\.$/)

  end()
  bridge.send(page.sender, 'agent.onNotice', '끝')
  await delivered()
  expect(seen.slice(5)).toEqual(['끝'])
  // The failing subscriber ran once for each of the three events sent.
  expect(complaint).toHaveBeenCalledTimes(3)
  complaint.mockRestore()
})

test('an answer that comes after a reload is not taken for one of the new document', async () => {
  const { bridge, open } = createInProcessBridge()
  const answers: ((saved: boolean) => void)[] = []
  bridge.handle('agent.getTaskCardVisibility', () => new Promise((resolve) => answers.push(resolve)))
  const page = open('chat')
  void page.agent.getTaskCardVisibility()
  const next = page.load().agent.getTaskCardVisibility()
  await delivered()
  // The old document's request is answered first. If its answer were matched to the new request,
  // `next` would be true.
  answers[0]?.(true)
  answers[1]?.(false)
  expect(await next).toBe(false)
})

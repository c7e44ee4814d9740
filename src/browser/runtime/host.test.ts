import { randomUUID } from 'node:crypto'
import { expect, onTestFinished, test, vi } from 'vitest'
import { FakePage } from '../../../test/support/fake-shell.js'
import { createFakeTab, createGate, type FakeTab } from '../../../test/support/fake-tab.js'
import { browserError } from './browser-error.js'
import { type BrowserHostOptions, createBrowserHost } from './host.js'

const SITE = 'https://a.test/'
const IDLE = 600_000

function start(options: Partial<BrowserHostOptions> = {}) {
  const made: FakeTab[] = []
  const world = { time: 0, shown: '', load: (_url: string): unknown => null }
  const host = createBrowserHost({
    createTab({ partition }) {
      made.push(createFakeTab(new FakePage(partition), (url) => world.load(url)))
      return made.at(-1)!
    },
    now: () => world.time,
    keepTab: (id) => id === world.shown,
    ...options,
  })
  onTestFinished(() => void host.dispose())
  const change = (tool: string, args: object, user = false) =>
    host.execute(tool, { commandId: randomUUID(), ...args }, { user })
  const open = async (user = false) => {
    world.time += 1
    return String((await change('browser_open', { url: SITE }, user)).data?.tabId)
  }
  const read = (tabId: string) => host.execute('browser_snapshot', { tabId })
  return { host, made, world, change, open, read, ids: () => host.list().map(({ tabId }) => tabId) }
}

test.each([
  ['browser_open', { url: SITE, profileDir: '/tmp' }, 'invalid_arguments'],
  ['browser_open', { url: 'file:///etc/passwd' }, 'invalid_url'],
  ['browser_open', { url: 'https://me:secret@a.test/' }, 'invalid_url'],
  ['browser_run', { code: '1' }, 'invalid_arguments'],
  ['browser_act', { tabId: 't', action: 'navigate', url: 'javascript:1' }, 'invalid_url'],
  ['browser_act', { tabId: 't', action: 'clickAt', x: 1 }, 'invalid_arguments'],
  ['browser_act', { tabId: 't', action: 'waitFor' }, 'invalid_arguments'],
  ['browser_act', { tabId: 't', action: 'waitFor', text: 'a', code: 'b' }, 'invalid_arguments'],
  ['browser_act', { tabId: 't', action: 'waitFor', selector: '#a' }, 'tab_not_found'],
])('%s %j fails with %s and makes nothing', async (tool, args, code) => {
  const { change, made } = start()
  expect(await change(tool, args)).toMatchObject({ status: 'failed', code })
  expect(made).toEqual([])
})

test("a change of the agent is carried out once in its profile; the user's never come from the ledger", async () => {
  const { host, made } = start()
  const [first, again] = await Promise.all([
    host.execute('browser_open', { url: SITE, commandId: 'c' }),
    host.execute('browser_open', { commandId: 'c', url: SITE }),
  ])
  expect(again).toEqual(first)
  expect((await host.execute('browser_open', { url: `${SITE}b`, commandId: 'c' })).code).toBe('command_conflict')
  expect(made).toHaveLength(1)

  await host.execute('browser_open', { url: SITE, commandId: 'c' }, { user: true })
  host.setScope('shop:1:2')
  host.begin()
  await host.execute('browser_open', { url: SITE, commandId: 'c' })
  const local = 'persist:wrenfield-browser-289e4e0b68b99751e63f7f23686fb194045054969cef7a629e2dac0091a09b44'
  expect(made.map(({ page }) => page.partition === local)).toEqual([true, true, false])
  expect(host.list()).toHaveLength(1)
  expect((await host.execute('browser_snapshot', { tabId: first.data?.tabId })).code).toBe('tab_not_found')
})

test('a full ledger refuses new changes and still answers old ones', async () => {
  const { host } = start()
  const close = (commandId: string) => host.execute('browser_close', { tabId: 't', commandId })
  for (let count = 0; count < 1024; count++) await close(`c${count}`)
  expect([(await close('new')).code, (await close('c0')).code]).toEqual(['command_limit', 'tab_not_found'])
})

test('a stop leaves the running command unknown and the waiting one canceled; only reads follow', async () => {
  const { host, made, world, change, read, ids } = start()
  const gate = createGate()
  world.load = () => gate.opened
  const commands = [change('browser_open', { url: SITE }), change('browser_open', { url: SITE })]
  await vi.waitFor(() => expect(ids()).toHaveLength(1))
  host.cancel()
  expect((await Promise.all(commands)).map(({ status }) => status)).toEqual(['unknown', 'canceled'])
  gate.open()
  await host.drain()

  const tabId = ids()[0]!
  expect((await read(tabId)).status).toBe('succeeded')
  expect((await change('browser_act', { tabId, action: 'reload' })).status).toBe('canceled')
  expect(made.map(({ seen }) => seen)).toEqual([{ actions: [], cancels: 1 }])
  host.setScope('other')
  expect((await host.execute('browser_tabs')).status).toBe('canceled')
})

test("the user's page load outlasts a turn's begin and end, but not a change of profile", async () => {
  const { host, made, world, change, ids } = start()
  const gate = createGate()
  world.load = () => gate.opened
  const loading = change('browser_open', { url: SITE }, true)
  await vi.waitFor(() => expect(ids()).toHaveLength(1))
  host.begin()
  host.cancel()
  gate.open()
  expect([(await loading).status, made[0]?.seen.cancels]).toEqual(['succeeded', 0])

  const overtaken = change('browser_open', { url: SITE }, true)
  host.setScope('other')
  expect((await overtaken).status).toBe('canceled')
})

test('a command that outlives its limit blocks its profile until it settles, and is never run again', async () => {
  const { host, made, world, read, ids } = start({ timeoutMs: 30 })
  const gate = createGate()
  world.load = () => gate.opened
  const send = () => host.execute('browser_open', { url: SITE, commandId: 'c' })
  const outcome = await send()
  expect(outcome).toMatchObject({ status: 'unknown', code: 'command_timeout', data: { tabId: ids()[0] } })
  expect([host.list()[0]?.blocked, (await read(ids()[0]!)).code]).toEqual([true, 'tab_busy'])
  gate.open()
  await host.drain()
  host.begin()
  expect([await send(), made.length, host.list()[0]?.blocked]).toEqual([outcome, 1, false])
})

test.each([
  [browserError('stale_ref', '바뀜'), 'failed', 'stale_ref'],
  [Object.assign(browserError('document_changed', '바뀜'), { uncertain: true }), 'unknown', 'document_changed'],
  [Object.assign(new Error('gone'), { code: 'EPIPE' }), 'unknown', 'browser_error'],
])('an action that ends with %s is %s', async (error, status, code) => {
  const { world, change, open } = start()
  const tabId = await open()
  world.load = () => Promise.reject(error)
  expect(await change('browser_act', { tabId, action: 'reload' })).toMatchObject({ status, code, data: { tabId } })
})

test('the agent closes only the tabs of its running turn', async () => {
  const { host, world, change, open, ids } = start()
  const [users, earlier] = [await open(true), await open()]
  host.begin()
  world.shown = await open()
  const outcomes = await Promise.all(ids().map((tabId) => change('browser_close', { tabId })))
  expect(outcomes.map(({ data }) => data)).toEqual([
    { tabId: users, skipped: true, reason: 'not_owned' },
    { tabId: earlier, skipped: true, reason: 'not_owned' },
    { tabId: world.shown, visible: true },
  ])
  expect(ids()).toEqual([users, earlier])
})

test("beyond the cap the least recently used agent tab goes, never the user's or the one on screen", async () => {
  const { made, world, open, read, ids } = start({ maxAgentTabs: 3 })
  const [users, shown, reread] = [await open(true), await open(), await open(), await open()]
  world.shown = shown
  world.time += 1
  await read(reread)
  const newest = await open()
  expect(ids()).toEqual([users, shown, reread, newest])
  expect(made.map(({ page }) => page.destroyed)).toEqual([false, false, false, true, false])
})

test('idle tabs sleep, except the one on screen and those of the running turn', async () => {
  const { host, world, open } = start()
  host.adoptTab(createFakeTab())
  world.shown = await open()
  await open()
  world.time += 1
  host.begin()
  await open()
  const sweepAt = async (time: number) => {
    world.time = time
    await host.sweep()
    return host.list().map(({ sleeping }) => sleeping ?? false)
  }
  expect(await sweepAt(IDLE + 1)).toEqual([false, false, false, false])
  expect(await sweepAt(IDLE * 2)).toEqual([false, false, true, false])
  host.cancel()
  expect(await sweepAt(IDLE * 2)).toEqual([false, false, true, true])
})

test('a wake is shared and brings the history back; after a failed one the tab sleeps as before', async () => {
  const { host, made, world, change, open, read } = start()
  const tabId = await open()
  await change('browser_act', { tabId, action: 'navigate', url: `${SITE}second` })
  world.time += IDLE
  await host.sweep()

  world.load = () => Promise.reject(browserError('navigation_failed', '실패'))
  expect((await read(tabId)).status).toBe('failed')
  expect(host.list()).toMatchObject([{ url: `${SITE}second`, sleeping: true }])

  world.load = () => null
  const [, snapshot] = await Promise.all([host.touch(tabId), read(tabId)])
  expect(snapshot.data?.url).toBe(`${SITE}second`)
  expect(made.map(({ page }) => page.destroyed)).toEqual([true, true, false])
  expect(made[2]?.webContents.navigationHistory.getAllEntries()).toHaveLength(2)
})

test('a tab in which a person has typed stays: it is not put to sleep, closed, or led away by the agent', async () => {
  const { host, made, world, change, open, ids } = start({ maxAgentTabs: 1 })
  const tabId = await open()
  made[0]!.page.isInUse = true
  const newest = await open()
  expect(ids()).toEqual([tabId, newest])
  expect((await change('browser_act', { tabId, action: 'navigate', url: SITE })).code).toBe('tab_in_use')
  expect((await change('browser_close', { tabId })).data).toMatchObject({ skipped: true, reason: 'in_use' })
  world.time += IDLE
  await host.sweep()
  expect(host.list().map(({ sleeping }) => sleeping ?? false)).toEqual([false, true])
  expect((await change('browser_act', { tabId, action: 'navigate', url: SITE }, true)).status).toBe('succeeded')
})

test("the user's address replaces the one that a sleeping tab is waking to", async () => {
  const { host, world, change, open } = start()
  const tabId = await open()
  world.time += IDLE
  await host.sweep()
  const gate = createGate()
  world.load = (url) => url === SITE && gate.opened
  const waking = host.touch(tabId)
  const there = await change('browser_act', { tabId, action: 'navigate', url: `${SITE}other` }, true)
  expect(there).toMatchObject({ status: 'succeeded', data: { url: `${SITE}other` } })
  world.load = () => Promise.reject(new Error('replaced'))
  gate.open()
  await waking
  expect(host.list()).toMatchObject([{ tabId }])
  expect(host.list()[0]).not.toHaveProperty('sleeping')
})

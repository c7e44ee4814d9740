import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createWorkInboxNotices } from './work-inbox-notices.js'

test('a clicked notice opens its page; with two shops it names its own', async () => {
  const userDataDir = mkdtempSync(join(tmpdir(), 'work-inbox-'))
  onTestFinished(() => rmSync(userDataDir, { recursive: true }))
  const events: string[] = []
  const shown: WeakRef<Notification>[] = []
  class Notification {
    static isSupported = () => true
    readonly listeners: Partial<Record<string, () => void>> = {}
    constructor(private readonly notice: { title: string }) {}
    on = (type: string, listener: () => void) => void (this.listeners[type] = listener)
    show() {
      events.push(this.notice.title)
      shown.push(new WeakRef(this))
    }
  }
  const window = { isDestroyed: () => false, isMinimized: () => false, show() {}, focus() {} }
  const services = {
    ...{ shell: { Notification }, window, userDataDir, config: { wrenfieldUrl: 'https://shop.example' } },
    uiState: { workInboxNotify: () => true },
  }
  const notices = createWorkInboxNotices(services as never, (text) => void events.push(text))
  const signal = { id: 1, priority: 90, title: '문의', linkUrl: '/messages', createdAt: new Date().toISOString() }
  const request = vi.fn(() => Promise.resolve(Response.json({ items: [signal] })))
  let isOpen = true
  const shop = { tenantId: 's', name: '새봄결', request, open: (url: string) => isOpen && events.push(url) > 0 }
  const begin = (opened = shop) => onTestFinished(notices.begin(opened as never).end as () => void)

  begin()
  await expect.poll(() => shown.length).toBe(1)
  // Windows moves it to its notification centre, where it can still be clicked.
  shown[0]!.deref()!.listeners.close?.()
  await new Promise(setImmediate)
  setFlagsFromString('--expose-gc')
  runInNewContext('gc')()
  const click = shown[0]!.deref()?.listeners.click
  click?.()
  expect(events.splice(0)).toEqual(['챙길 일: 문의', 'https://shop.example/messages'])
  isOpen = false
  click?.()
  expect(events.splice(0)).toEqual(["'새봄결' 쇼핑몰을 열면 알림의 일을 볼 수 있어요."])

  begin({ ...shop, tenantId: 'd', name: '담솔리빙' })
  await expect.poll(() => events).toEqual(['담솔리빙 · 챙길 일: 문의'])
})

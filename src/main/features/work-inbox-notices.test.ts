import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createWorkInboxNotices } from './work-inbox-notices.js'

test('a clicked notice closes the settings, which would cover its page; none appears during onboarding', async () => {
  const userDataDir = mkdtempSync(join(tmpdir(), 'work-inbox-'))
  onTestFinished(() => rmSync(userDataDir, { recursive: true }))
  const events: string[] = []
  const clicks: (() => void)[] = []
  class Notification {
    static isSupported = () => true
    on = (type: string, listener: () => void) => void (type === 'click' && clicks.push(listener))
    show = () => void events.push('notice')
  }
  const window = { isDestroyed: () => false, isMinimized: () => false, show() {}, focus() {} }
  let isCompleted = false
  const services = {
    ...{ shell: { Notification }, window, userDataDir, config: { wrenfieldUrl: 'https://shop.example' } },
    ...{ uiState: { workInboxNotify: () => true }, onboarding: { isCompleted: () => isCompleted } },
  }
  const setupWindow = { close: () => void events.push('settings closed') }
  const notices = createWorkInboxNotices(services as never, setupWindow, (text) => void events.push(text))
  const signal = { id: 1, priority: 90, title: '문의', linkUrl: '/messages', createdAt: new Date().toISOString() }
  const request = vi.fn(() => Promise.resolve(Response.json({ items: [signal] })))
  let isOpen = true
  const shop = { tenantId: 's', name: '새봄결', request, open: (url: string) => isOpen && events.push(url) > 0 }
  const begin = () => onTestFinished(notices.begin(shop as never).end as () => void)

  begin()
  await new Promise(setImmediate)
  expect(request).not.toHaveBeenCalled()
  isCompleted = true
  begin()
  await expect.poll(() => clicks.length).toBe(1)
  clicks[0]!()
  expect(events.splice(0)).toEqual(['notice', 'settings closed', 'https://shop.example/messages'])
  isOpen = false
  clicks[0]!()
  expect(events).toEqual(['settings closed', "'새봄결' 쇼핑몰을 열면 알림의 일을 볼 수 있어요."])
})

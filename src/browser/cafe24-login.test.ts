/*
 * Runs the Cafe24 login against a scripted host, and its credentials reader against real Response
 * objects. `start` feeds a list of pages to the login's snapshots and records the other commands
 * as short strings, so a case states both what reaches the browser, in order, and what the caller
 * learns. The returned calls, tabs and person stay connected to the fake host, so a test can
 * change them between logins. Polling takes no real time, since `wait` resolves at once.
 */
import { expect, test, vi } from 'vitest'
import type { BrowserOutcome, BrowserTabInfo } from '../shared/browser.js'
import { createCafe24Login, readCafe24Credentials } from './cafe24-login.js'
import type { Tab } from './runtime/tab-registry.js'

const LOGIN = 'https://login.mall.test/Shop/'
const ACCOUNT = { cafe24Id: 'owner', cafe24Pw: 'made-up-password', mallName: '새봄결' }
const items = [
  { ref: 'id', role: 'textbox', name: '아이디' },
  { ref: 'password', role: 'textbox', name: '비밀번호' },
  { ref: 'button', role: 'button', name: '로그인' },
]
/**
 * The admin's path stands in the query only, so a login that searched the whole address for it
 * would take this form for the admin.
 */
const form = { url: `${LOGIN}?next=/disp/admin/`, text: '', items }
const admin = { url: 'https://owner.mall.test/disp/admin/main?token=1', text: '', items: [] }

/** Each read returns the next page, and after the last one always that one. */
function start(
  pages: (typeof form & Pick<BrowserTabInfo, 'dialog'>)[],
  press: BrowserOutcome = { status: 'succeeded' },
  onWait = () => {},
) {
  const calls: string[] = []
  const left = [...pages]
  const tabs: Pick<BrowserTabInfo, 'tabId' | 'url' | 'dialog'>[] = []
  const person = { isInTab: false }
  const login = createCafe24Login({
    loginUrl: LOGIN,
    polls: 3,
    wait: async () => onWait(),
    fetchCredentials: async () => ACCOUNT,
    host: {
      list: () => tabs as BrowserTabInfo[],
      getTab: () => ({ driver: { hasTyped: () => person.isInTab } }) as unknown as Tab,
      async drain() {},
      async execute(tool, args, actor) {
        expect(actor?.user).toBe(true)
        const { action, ref, text } = args as Record<string, string>
        if (tool === 'browser_snapshot') {
          const page = left.length > 1 ? left.shift()! : left[0]!
          // The login looks its tab up in this list, both before it types and to reuse the tab
          // next time, so the entry must follow the page just read.
          tabs[0] = { tabId: 't', url: page.url, dialog: page.dialog }
          return { status: 'succeeded', data: page }
        }
        // Empty parts drop out: filling the id gives 'fill id owner', while a fill with an empty
        // text gives just 'fill password', which is `CLEAR`.
        calls.push([action ?? 'open', ref, text].filter(Boolean).join(' '))
        // Echoes the typed text, password included, so that a login which passed a command's data
        // on would fail the check of its answer.
        return action === 'press' ? press : { status: 'succeeded', data: { tabId: 't', value: text } }
      },
    },
  })
  return { login, calls, tabs, person }
}

const TYPED = ['open', 'fill id owner', 'fill password made-up-password', 'press password']
const CLICKED = [...TYPED, 'click button']
const CLEAR = 'fill password'
const signedIn = { status: 'succeeded', tabId: 't', url: 'https://owner.mall.test/disp/admin/main' }
const changed = { status: 'failed', code: 'login_form_changed' }
const blocked = { status: 'blocked', code: 'needs_user' }

// In 'Enter does nothing' the first form is read before typing and the second at poll 0, which
// leads to the click; poll 2, the last of three, finds the admin. A failed press clicks at once,
// and a changed document rules the click out. `CLEAR` ends the cases where the password was typed
// but the admin never appeared. The security check has an admin address, so nothing is cleared
// although the result is blocked.
test.each([
  { name: 'Enter submits', pages: [form, admin], calls: TYPED, result: signedIn },
  { name: 'Enter does nothing', pages: [form, form, form, admin], calls: CLICKED, result: signedIn },
  {
    name: 'Enter fails',
    pages: [form],
    press: { status: 'failed' as const },
    calls: [...CLICKED, CLEAR],
    result: blocked,
  },
  {
    name: 'Enter changes the page',
    pages: [form],
    press: { status: 'succeeded' as const, data: { documentChanged: true } },
    calls: [...TYPED, CLEAR],
    result: blocked,
  },
  { name: 'already signed in', pages: [admin], calls: ['open'], result: signedIn },
  { name: 'a security check', pages: [form, { ...admin, text: '보안 인증' }], calls: TYPED, result: blocked },
  { name: 'another form', pages: [{ ...form, items: items.slice(0, 2) }], calls: ['open'], result: changed },
  { name: 'another site', pages: [{ ...form, url: 'https://evil-mall.test/' }], calls: ['open'], result: changed },
  { name: 'no encryption', pages: [{ ...form, url: 'http://login.mall.test/' }], calls: ['open'], result: changed },
  {
    name: "another site's frame",
    pages: [{ ...form, items: items.map((item) => ({ ...item, frame: 'https://ads.test/' })) }],
    calls: ['open'],
    result: changed,
  },
])('$name', async ({ pages, press, calls, result }) => {
  const started = start(pages, press)
  const answer = await started.login({ forAgent: true })
  expect([started.calls, answer]).toMatchObject([calls, result])
  expect(JSON.stringify(answer)).not.toContain(ACCOUNT.cafe24Pw)
})

test('one login runs at a time, and the next uses the same tab unless a person works in it', async () => {
  const { login, calls, person } = start([admin])
  // The second call starts before the first has settled and is turned away without a command, so
  // the two together add a single 'open'.
  expect((await Promise.all([login(), login()])).map(({ code }) => code)).toEqual([undefined, 'busy'])
  await login()
  person.isInTab = true
  await login()
  expect(calls).toEqual(['open', 'navigate', 'open'])
})

test("the password is cleared once the page's dialog has been answered", async () => {
  const { login, calls, tabs } = start([form, { ...form, items: [], dialog: { type: 'alert', message: '틀렸어요' } }])
  // The second page has no items, so no click follows Enter. While the dialog is open the clearing
  // only reschedules itself, and `calls` still ends with the press.
  expect([await login({ forAgent: true }), calls]).toMatchObject([blocked, TYPED])
  tabs[0]!.dialog = undefined
  await vi.waitFor(() => expect(calls).toEqual([...TYPED, CLEAR]), { timeout: 30_000 })
})

test('after her own click the user finds the page as it is, to finish the login', async () => {
  const { login, calls } = start([form])
  expect([await login(), calls]).toMatchObject([blocked, CLICKED])
})

test('after a stop the password is cleared, and nothing else is sent', async () => {
  const stop = new AbortController()
  // The stop comes during the first wait. The later click fails at the signal check before it
  // reaches the host, whereas the clearing is sent without the signal.
  const { login, calls } = start([form], undefined, () => stop.abort())
  expect([(await login({ signal: stop.signal, forAgent: true })).status, calls]).toEqual([
    'canceled',
    [...TYPED, CLEAR],
  ])
})

// The server's own error code wins; without one, as for the HTML body, the code is built from the
// status. A 200 that lacks the password is refused too.
test.each([
  [404, '{"error":"cafe24_not_configured"}', 'cafe24_not_configured', '설정 화면에서'],
  [404, '<html>', 'http_404', '지원하지 않아요'],
  [401, '{"error":"unauthorized"}', 'unauthorized', '먼저 로그인'],
  [403, '{"error":"insufficient_team_permission"}', 'insufficient_team_permission', '권한이 없어'],
  [403, '{"error":"tenant_required","message":"몰을 골라 주세요."}', 'tenant_required', '몰을 골라'],
  [200, '{"cafe24Id":"owner"}', 'http_200', '올바르지 않아요'],
])('the answer %i %s is refused', async (status, body, code, words) => {
  await expect(readCafe24Credentials(new Response(body, { status }))).rejects.toMatchObject({
    code,
    message: expect.stringContaining(words),
  })
})

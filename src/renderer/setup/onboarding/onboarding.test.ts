/*
 * Walks through the five onboarding steps in a browser page, while prepared answers and pushed
 * state stand in for the app. The tests wait for visible text with `sees` and for a call to the
 * app with `called`, and compare the recorded arguments through `sent`. Those that begin at the
 * connection step use `connectStep`, which stops the page's clock, so an automatic advance happens
 * only when a test moves the time on.
 */
import { expect, test } from 'vitest'
import { usePageBench } from '../../../../test/support/page-bench.js'
import { LOGGED_IN, LOGGED_OUT, later, openSetupPage } from '../../../../test/support/setup-page.js'

const bench = usePageBench()
const SIGNED_OUT = { status: 'disconnected', source: null, toolCount: null, error: null } as const

/** Opens onboarding at the step that connects the app state's vendor. The test controls the page's timers. */
async function connectStep(options: Parameters<typeof openSetupPage>[1] = {}) {
  // The options are spread last, so a test can replace even the hash.
  const setup = await openSetupPage(bench, { hash: 'onboarding', ...options })
  await setup.page.clock.install({ time: 0 })
  // The clock must be installed before it can be paused, and the pause must lie ahead of the time
  // already passed. From here on, page timers fire only through `runFor`.
  await setup.page.clock.pauseAt(3_600_000)
  // Some people double-click every button.
  await setup.button('시작하기').dblclick()
  // This click counts on the double click having moved one step, from 1 to 2. Had its second half
  // also pressed '다음', this would lead past the connection step.
  await setup.button('다음').click()
  return setup
}

test('the keyboard alone leads from the welcome to the first question', async () => {
  const { page, sees, push, called, sent } = await openSetupPage(bench, {
    hash: 'onboarding',
    // Without a network, nobody has been able to sign in.
    state: { wrenfield: { ...SIGNED_OUT, error: '연결하지 못했어요.' }, memberId: null },
    answers: { 'setup.complete': () => ({ ok: false, error: '저장하지 못했어요.' }) },
  })
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  // Four step buttons are disabled at the start, so the list cannot be used to jump ahead.
  expect(await page.locator('#steps button:disabled').count()).toBe(4)
  // No control was clicked before, so Enter has to work from where the page itself leaves the
  // focus. The later key sequences rely on the same after each step.
  await press('Enter')
  await sees('로그인됨 · 선택됨')
  // Tab enters the radio group, the arrow moves the choice from Claude to Codex, and Enter goes
  // on.
  await press('Tab', 'ArrowDown', 'Enter')
  await sees('Codex 연결')
  await sees('로그인이 필요해요')
  await press('Tab', 'Enter')
  await called('setup.wrenfieldOpenLogin')
  await push({ wrenfield: { status: 'connected', source: 'web', toolCount: 12, error: null } })
  await sees('Codex · 연결됨')
  await sees('렌필드 · 도구 12개')
  await press('Tab', 'Enter')
  await sees('시작하지 않았어요')
  expect(sent('complete')).toEqual([[{ vendor: 'codex', prompt: '이번 주 메타 광고 성과 요약해 줘' }]])
  // The answer to `setup.complete` was a refusal, so the button must be usable again for another
  // try.
  expect(await page.locator('#next').isEnabled()).toBe(true)
})

test('going back cancels the automatic advance, and a late answer for another vendor is dropped', async () => {
  // An answer that stays open until the test gives it, so that it can arrive after the vendor was
  // changed.
  const slow = later<object>()
  const { page, button, sees, called } = await connectStep({
    answers: {
      'setup.testHandshake': (vendor: string) => (vendor === 'claude' ? slow.answer : { ok: true, ms: 1234 }),
    },
  })
  // Going back only makes sense here once the Claude test is running; otherwise there would be no
  // late answer to drop.
  await called('setup.testHandshake')
  await button('뒤로').click()
  // The button beside it, which closes the window, stays where it is when this one goes.
  const place = () => button('나중에 하기').boundingBox()
  const before = await place()
  await button('뒤로').click()
  // On the first step '뒤로' is gone, and the button next to it must not have moved into its place,
  // where a quick second click would hit it.
  expect([await button('뒤로').count(), await place()]).toEqual([0, before])
  await button('시작하기').click()
  await page.getByRole('radio', { name: /Codex/ }).check()
  await button('다음').click()
  // The 1234 ms of the answer are shown rounded, as 1.2 seconds.
  await sees('세션 생성 1.2초')
  // Claude's failure arrives when Codex has already succeeded. The box must still hold the single
  // banner '연결됐어요' at the end.
  slow.give({ ok: false, error: '늦은 실패' })
  await button('뒤로').click()
  // Enough time for the advance that the Codex success had scheduled. The counter stays at 2, so
  // going back has cancelled it.
  await page.clock.runFor(2000)
  expect(await page.locator('#counter').textContent()).toBe('2 / 5')
  expect(await page.locator('#diagBox .banner b').allTextContents()).toEqual(['연결됐어요'])
})

test('a click that meets the last step just as it comes by itself does not close it', async () => {
  const { page, button, sees, sent, called } = await connectStep({
    state: { wrenfield: { status: 'connected', source: 'web', toolCount: 12, error: null } },
  })
  await button('다음').click()
  await sees('렌필드가 연결됐어요')
  // This brings in the last step without a click. The press that follows at once must do nothing,
  // and 700 ms later the same press must complete the onboarding.
  await page.clock.runFor(900)
  await button('에이전트 열기').click()
  expect(sent('complete')).toEqual([])
  await page.clock.runFor(700)
  await button('에이전트 열기').click()
  await called('setup.complete')
})

test('Claude stays chosen when only another agent has a login, and the end names what is still to be connected', async () => {
  const { page, button, sees, sent } = await openSetupPage(bench, {
    hash: 'onboarding',
    state: { wrenfield: SIGNED_OUT, quorlix: { supported: false, consented: false } },
    answers: {
      'setup.checkAgent': (vendor: string) => (vendor === 'codex' ? LOGGED_IN : LOGGED_OUT),
      'setup.testHandshake': () => ({ ok: false, error: '응답이 없어요' }),
    },
  })
  const card = (name: RegExp) => page.getByRole('radio', { name })
  await button('시작하기').click()
  await sees('로그인됨')
  // Claude stays checked although only Codex is logged in, and the unsupported engine cannot be
  // picked.
  expect([await card(/Claude/).isChecked(), await card(/Quorlix/).isDisabled()]).toEqual([true, true])
  await card(/Codex/).check()
  // Three clicks lead from step 2 to step 5. The failed handshake and the missing sign-in do not
  // block the way.
  for (let step = 2; step < 5; step++) await button('다음').click()
  await sees('아직 연결이 남았어요')
  // Steps 3 and 4 were visited but not achieved, so only the first two count as done.
  expect(await page.locator('#steps .done').allTextContents()).toEqual(['1환영', '2에이전트 선택'])
  await sees('Codex · 확인 필요')
  await page.locator('#steps').getByText('에이전트 연결').click()
  await sees('3 / 5')
  expect(sent('complete')).toEqual([])
})

test('a missing program has a banner, commands to copy and a way on', async () => {
  // The answer reads this variable at each call, so a later assignment changes what the next check
  // returns.
  let check: object = {
    code: 'binary_missing',
    binary: { ok: false },
    error: '<b>ENOENT</b>',
    copy: { title: '찾지 못했어요', detail: '설치해 주세요.', actions: ['recheck', 'install'] },
  }
  const { page, button, sees } = await connectStep({
    permissions: ['clipboard-read', 'clipboard-write'],
    answers: { 'setup.checkAgent': () => check, 'setup.installCommand': () => 'install it' },
  })
  // The tags must be readable on the page, which shows that the error was inserted as text and not
  // as markup.
  await sees('<b>ENOENT</b>')
  await button('설치 명령 복사').click()
  await sees('복사했어요')
  expect(await page.evaluate('navigator.clipboard.readText()')).toBe('install it')
  check = LOGGED_IN
  await button('다시 확인').click()
  await sees('연결됐어요')
})

test('a browser login takes a pasted code, ignores other logins and leads on to the test', async () => {
  let check = LOGGED_OUT
  const { page, button, sees, called, send, sent } = await connectStep({
    answers: { 'setup.checkAgent': () => check, 'setup.submitLoginCode': () => ({ ok: true }) },
  })
  await button('콘솔(API 과금)로 로그인').click()
  const [, vendor, method, loginId] = await called('setup.login')
  expect([vendor, method]).toEqual(['claude', 'console'])
  const progress = (event: object) => send('setup.onLoginProgress', { vendor, loginId, ...event })
  // The spread replaces the login id, so this failure belongs to another login. The link of the
  // next event appears only if it was ignored.
  await progress({ phase: 'failed', loginId: 'of the chat' })
  await progress({ phase: 'url', url: 'https://login.example/' })
  await button('브라우저가 열리지 않았나요? 링크 열기').click()
  await progress({ phase: 'waiting_code' })
  // Typed without a click into the field, so the page must have focused it when the code was asked
  // for. The line break submits it.
  await page.keyboard.type('wrong\n')
  await sees('확인 중…')
  // A second request for a code means that the first was refused: the field is emptied and its
  // placeholder asks for another look.
  await progress({ phase: 'waiting_code' })
  expect(await page.getByPlaceholder('코드를 다시 확인해 주세요').inputValue()).toBe('')
  // Set before the 'done' event, because that event leads to a new check, which must already find
  // the login.
  check = LOGGED_IN
  await progress({ phase: 'done' })
  await sees('연결됐어요')
  expect([sent('openExternal'), sent('submitLoginCode')]).toEqual([[['https://login.example/']], [['wrong']]])
})

test("a login is found again after a look at another step, and has exited before another agent's starts", async () => {
  const { page, button, called, send, sent, sees } = await connectStep({
    answers: { 'setup.checkAgent': () => LOGGED_OUT },
  })
  await button('Claude 계정으로 로그인').click()
  const [, vendor, , loginId] = await called('setup.login')
  await send('setup.onLoginProgress', { vendor, loginId, phase: 'waiting_code' })
  await page.getByRole('textbox').fill('half a code')
  await button('뒤로').click()
  await button('다음').click()
  await sees('브라우저에서 로그인해 주세요')
  // The login is still running, and the half-typed code has to survive the way to another step and
  // back.
  expect(await page.getByRole('textbox').inputValue()).toBe('half a code')

  await button('뒤로').click()
  await page.getByRole('radio', { name: /Codex/ }).check()
  await button('다음').click()
  await button('ChatGPT 계정으로 로그인').click()
  await called('setup.cancelLogin')
  // The cancellation has been asked for but not confirmed, so the Codex login must still wait. The
  // 'cancelled' event below lets it start.
  expect(sent('login')).toHaveLength(1)
  await send('setup.onLoginProgress', { vendor, loginId, phase: 'cancelled' })
  await called('setup.login')
  await sees('브라우저에서 로그인해 주세요')
})

test('the free engine connects only after the consent is ticked and stored', async () => {
  let consented = false
  const setup = await connectStep({
    state: { vendor: 'quorlix' },
    answers: {
      'setup.checkAgent': () => ({ code: 'ok', consented }),
      async 'setup.quorlixConsent'() {
        // The call is already recorded when its answer is made, so a length of 1 means the first
        // try. It is refused, and the second one succeeds.
        if (setup.sent('quorlixConsent').length === 1) return { ok: false, error: '저장하지 못했어요.' }
        consented = true
        // The state is pushed before the call returns, so the page already has the stored consent
        // when it goes on.
        await setup.push({ quorlix: { supported: true, consented } })
        return { ok: true }
      },
    },
  })
  const { page, button, sees, sent } = setup
  await sees('데이터 수집 및 개선 안내')
  expect(await button('다음').isDisabled()).toBe(true)
  await page.getByLabel('이용약관에 동의합니다').check()
  await button('다음').click()
  await sees('저장하지 못했어요.')
  // A consent that could not be stored must not start the connection test.
  expect(sent('testHandshake')).toEqual([])
  await button('다음').click()
  await sees('연결됐어요. 이제 Quorlix Tavoni를 사용할 수 있어요.')
  await page.clock.runFor(900)
  await sees('4 / 5')
})

test('an OpenCode key is saved, checked, and not taken as proven', async () => {
  let check = LOGGED_OUT
  const setup = await connectStep({
    state: { vendor: 'opencode' },
    answers: {
      'setup.checkAgent': () => check,
      'setup.opencodeSave'({ key }: { key: string }) {
        // Saved with a warning, while `check` still says logged out. The warning must stay visible
        // and not give way to the login banner.
        if (key === 'old') return { ok: true, warning: '예전 형식의 키예요.' }
        check = { ...LOGGED_IN, auth: { loggedIn: true, method: '회사 키', verified: false } }
        return { ok: true }
      },
    },
  })
  const { page, button, sees, sent } = setup
  await button('추가').click()
  await sees('API 키를 입력해 주세요.')
  await page.getByLabel('API 키 붙여넣기', { exact: true }).pressSequentially('old\n')
  await sees('예전 형식의 키예요.')
  expect(await page.locator('#diagBox').getByText('로그인이 필요해요').count()).toBe(0)
  await page.getByLabel('별칭(선택)').fill('회사 키')
  await page.getByLabel('API 키 붙여넣기', { exact: true }).pressSequentially('secret\n')
  await sees('키를 등록했어요')
  // The last call is compared, because the first one carried the 'old' key.
  expect(sent('opencodeSave').at(-1)).toEqual([{ action: 'add', label: '회사 키', key: 'secret' }])
  // An unproven key must not advance by itself. Two clicks are still needed from step 3 to step 5,
  // so the wait has moved nothing.
  await page.clock.runFor(2000)
  await button('다음').click()
  await button('다음').click()
  await sees('OpenCode · 키 등록됨 · 첫 요청에서 확인')
})

// The key is present and enabled, yet the program is missing, so the last step must list Claude as
// still to be checked.
test('a Claude key counts as registered only where Claude can run', async () => {
  const { button, sees } = await connectStep({
    state: { claudeApiKey: { hasKey: true, enabled: true, error: null }, wrenfield: SIGNED_OUT },
    answers: { 'setup.checkAgent': () => ({ code: 'binary_missing', binary: { ok: false } }) },
  })
  await sees('찾을 수 없어요')
  await button('다음').click()
  await button('다음').click()
  await sees('Claude · 확인 필요')
})

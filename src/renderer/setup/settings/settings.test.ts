/*
 * Exercises the setup page in a browser, apart from two tables that call openRouterChoices() and
 * updateLine() directly. A page test opens the page with prepared state and answers keyed by
 * channel, acts as a user would, and compares the visible text with the requests made. push()
 * changes the state, send() raises an event, and sent() lists the arguments of the requests under
 * a name. Promises from later() let a test decide when a request ends, which is how the races are
 * reproduced.
 */
import { expect, test } from 'vitest'
import { usePageBench } from '../../../../test/support/page-bench.js'
import { LOGGED_IN, LOGGED_OUT, later, openSetupPage, SETUP_STATE } from '../../../../test/support/setup-page.js'
import type { UpdateStatus } from '../../../shared/app-state.js'
import { openRouterChoices } from '../agents/openrouter-choices.js'
import { updateLine } from './update-line.js'

const bench = usePageBench()
/**
 * The first call fixes the error text; the function it returns answers each request with a failed
 * result.
 */
const refused = (error: string) => () => ({ ok: false, error })

test('each vendor offers what its check allows, and a refused change springs back', async () => {
  const { page, panel, button, sees, sent, push } = await openSetupPage(bench, {
    answers: {
      'setup.checkAgent': (vendor: string) => (vendor === 'claude' ? LOGGED_IN : LOGGED_OUT),
      'setup.setModel': refused('지금은 안 돼요'),
    },
  })
  const panels = [await panel('Claude'), await panel('Codex'), await panel('OpenCode')]
  await sees('로그인됨 · 구독')
  // Reads the visible buttons directly below each panel's fold body, in the order Claude, Codex,
  // OpenCode.
  const actions = () =>
    Promise.all(panels.map((one) => one.locator('.fold-body > .buttons > button:visible').allTextContents()))
  // Polled because the panels fill in as their checks are answered. A logged-in Claude offers
  // logout, while Codex offers login and OpenCode a key.
  await expect.poll(actions).toEqual([['로그아웃', 'API 키'], ['로그인'], ['키 등록']])

  const model = page.getByRole('combobox', { name: '기본 모델' })
  await model.selectOption('Sonnet')
  await sees('모델 변경 실패 · 지금은 안 돼요')
  // The request did go out with the new model, yet the list is back at the old one.
  expect([sent('setModel'), await model.inputValue()]).toEqual([[['claude', 'Sonnet']], 'Opus'])

  // With codex as the default vendor, Claude's row gains the button that makes it the default.
  await push({ defaultVendor: 'codex', claudeApiKey: { hasKey: true, enabled: true, error: null } })
  await sees('API 키로 실행 중 · Console 과금')
  expect((await actions())[0]).toEqual(['구독으로 전환', 'API 키', '기본으로'])
  await button('구독으로 전환').click()
  await sees('전환하지 못했어요.')
  // The patch holds `enabled` alone: going back to the subscription switches the key off without
  // asking for its removal.
  expect(sent('claudeKeySave')).toEqual([[{ enabled: false }]])
})

test('a session that opens proves no Claude key: only a request does', async () => {
  const { send, sees } = await openSetupPage(bench, {
    state: { claudeApiKey: { hasKey: true, enabled: true, error: null } },
  })
  // Opening the section must not lead to a claim that the key works; the text says only that it is
  // registered.
  await send('setup.onSection', 'agents')
  await sees('키를 등록했어요')
})

test('accounts show their usage and a pending switch, and a new one leads to its login', async () => {
  // Shown below as '5시간' for 300 minutes and '27%' for 27.4.
  const limit = { limitId: 'codex', limitName: null, durationMinutes: 300, usedPercent: 27.4, resetsAt: null }
  const accounts = [
    { id: 'default', label: '기본' },
    { id: 'work', label: '회사' },
  ]
  const { page, panel, button, sees, sent, push } = await openSetupPage(bench, {
    state: {
      agentAccounts: { ...SETUP_STATE.agentAccounts!, codex: { accounts, activeId: 'work' } },
      accountUsage: { claude: {}, opencode: {}, codex: { default: { status: 'ok', windows: [limit], checkedAt: 1 } } },
      accountChangePending: { vendor: 'codex', activeId: 'default', selectedId: 'work' },
    },
    answers: { 'setup.checkAgent': () => LOGGED_OUT, 'setup.accountAdd': () => ({ ok: true }) },
  })
  const codex = await panel('Codex')
  // The active account is still the one at work, and the selected one waits for the switch. Only
  // 'default' has usage data, so the other account reads as unavailable.
  expect(await codex.locator('.account').allTextContents()).toEqual([
    '기본현재 작업 중사용5시간27% 사용됨',
    '회사전환 대기목록에서 삭제사용량 조회 불가',
  ])
  await button('사용').click()
  await sees('계정을 바꾸지 못했어요.')
  // The spaces around the alias are there to be trimmed; the request below carries '새 팀'.
  await codex.getByLabel('새 계정의 별칭').fill(' 새 팀 ')
  await button('계정 추가').click()
  await sees('ChatGPT 계정으로 로그인')
  // Each action led to exactly one request, and the switch names the account that was clicked, not
  // the one selected before.
  expect([sent('accountActivate'), sent('accountAdd')]).toEqual([[['codex', 'default']], [['codex', '새 팀']]])

  // That button would now log the other account in.
  await push({ agentAccounts: { ...SETUP_STATE.agentAccounts!, codex: { accounts, activeId: 'default' } } })
  // Waits for the login button to go away, as the active account is no longer the one it was
  // offered for.
  await page.getByText('ChatGPT 계정으로 로그인').waitFor({ state: 'detached' })
})

test('no new state eats typed text, and Enter and Escape wait for a Korean syllable to be finished', async () => {
  const { page, panel, button, push, sent, sees, called } = await openSetupPage(bench)
  await button('API 키', await panel('Claude')).click()
  await button('계정·키', await panel('OpenCode')).click()
  await panel('OpenRouter')
  await panel('Codex')
  const fields = await page.locator('#agents input:is([type=text], [type=password]):visible').all()
  // A fixed count makes the test fail when a panel gains or loses a field, so that the expected
  // values below get updated too.
  expect(fields).toHaveLength(7)
  for (const field of fields) await field.fill('쓰는 중')
  const alias = page.getByRole('textbox', { name: '새 계정의 별칭' })
  await alias.focus()
  // Ordinary key presses cannot produce an unfinished syllable, so the composition is driven
  // through the browser's debugging protocol.
  const keyboard = await page.context().newCDPSession(page)
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 })
  await compose('하')

  const accounts = { accounts: [{ id: 'new', label: '새 계정', maskedKey: 'sk-or-v…' }], activeId: 'new' }
  // Arrives in the middle of the syllable and changes the state behind all the open panels at
  // once, so a panel that rebuilt its fields would lose the text.
  await push({
    vendor: 'codex',
    claudeApiKey: { hasKey: true, enabled: true, error: null },
    agentAccounts: { ...SETUP_STATE.agentAccounts!, codex: accounts },
    opencode: { ...SETUP_STATE.opencode!, ...accounts },
    openrouter: { ...SETUP_STATE.openrouter!, ...accounts },
    models: { opencode: { current: 'openrouter/other/model', options: [] } },
    quorlix: { supported: true, consented: true },
  })
  await sees('API 키로 실행 중 · Console 과금')
  await compose('한')
  // Both keys arrive while the syllable is still being composed, so they must neither add the
  // account nor close the window.
  for (const key of ['Enter', 'Escape']) await keyboard.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key })
  // Commits the syllable and ends the composition.
  await keyboard.send('Input.insertText', { text: '한' })
  // Only the second field, the alias, had the focus, so it alone gains the syllable after the
  // filled text.
  expect(await Promise.all(fields.map((field) => field.inputValue()))).toEqual([
    '쓰는 중',
    '쓰는 중한',
    ...Array(5).fill('쓰는 중'),
  ])

  await page.keyboard.press('Enter')
  await page.keyboard.press('Escape')
  await called('setup.close')
  // Exactly one request of each kind: those come from the two presses just above, which shows that
  // the keys sent during composition did nothing.
  expect([sent('accountAdd'), sent('close')]).toEqual([[['codex', '쓰는 중한']], [[]]])
})

test('a double click deletes one key, though the next one takes its place', async () => {
  // The active key is 'c' in each state, so the deletions concern keys that are not in use.
  const keys = (...ids: string[]) => ({
    openrouter: {
      ...SETUP_STATE.openrouter!,
      accounts: ids.map((id) => ({ id, label: id, maskedKey: 'sk-or-v…' })),
      activeId: 'c',
    },
  })
  const { page, panel, button, push, sent } = await openSetupPage(bench, {
    state: keys('a', 'b', 'c'),
    answers: { 'setup.openrouterSave': () => ({ ok: true }) },
  })
  const openRouter = await panel('OpenRouter')
  await button('지우기', openRouter).first().click()
  // Key 'a' is gone, so the delete button of 'b' now stands where the pointer clicked.
  await push(keys('b', 'c'))
  await button('지우기', openRouter).first().hover()
  // A click count of 2 marks this press as the second half of a double click, which must not
  // delete 'b'.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  // A separate click on the same button is meant for 'b' and has to work.
  await button('지우기', openRouter).first().click()
  const removed = () => sent('openrouterSave').map(([action]) => (action as { id: string }).id)
  // Had the double click counted, 'b' would have been sent twice and the list would read a, b, b.
  await expect.poll(removed).toEqual(['a', 'b'])
})

// With a current model from outside OpenRouter, the default is chosen. A current OpenRouter model
// that the ids lack is put first and survives a search for another name. One that is among the ids
// can be filtered out like the rest, yet stays chosen.
test.each([
  { current: 'opencode-go/one', search: '', names: ['a/flash', 'b/gpt'], chosen: 'openrouter/a/flash' },
  { current: 'openrouter/c/own', search: '', names: ['c/own', 'a/flash', 'b/gpt'], chosen: 'openrouter/c/own' },
  { current: 'openrouter/c/own', search: ' GPT ', names: ['c/own', 'b/gpt'], chosen: 'openrouter/c/own' },
  { current: 'openrouter/b/gpt', search: 'nothing', names: [], chosen: 'openrouter/b/gpt' },
])('the OpenRouter models for $current and the search "$search"', ({ current, search, ...expected }) => {
  // The repeated id and the empty one must both drop out, which is why 'a/flash' is expected once.
  const ids = ['a/flash', 'b/gpt', 'a/flash', '']
  const { choices, chosen } = openRouterChoices({ ids, current, search, defaultModel: 'a/flash' })
  expect({ names: choices.map(([, name]) => name), chosen }).toEqual(expected)
})

test('an OpenRouter model is set by its slug, or as the list proposes it', async () => {
  const { panel, button, called, sent, sees, push } = await openSetupPage(bench, {
    answers: { 'setup.setModel': () => ({ ok: true }) },
  })
  const openRouter = await panel('OpenRouter')
  await button('적용').click()
  await sees('모델 변경 실패 · OpenRouter 키를 먼저 등록해 주세요.')
  // Without a key, the page refuses by itself and sends no request.
  expect(sent('setModel')).toEqual([])
  const accounts = { accounts: [{ id: 'own', label: '개인', maskedKey: 'sk-or-v…' }], activeId: 'own' }
  await push({ openrouter: { ...SETUP_STATE.openrouter!, ...accounts } })
  await button('적용').click()
  // OpenRouter models are set on the opencode vendor, with 'openrouter/' put before the slug.
  expect(await called('setup.setModel')).toEqual(['setup.setModel', 'opencode', 'openrouter/deepseek/flash'])
  // A typed slug goes before the model proposed by the list, and its outer spaces are trimmed.
  await openRouter.getByLabel('직접 입력(author/slug)').fill(' maker/model ')
  await button('적용').click()
  expect(await called('setup.setModel')).toEqual(['setup.setModel', 'opencode', 'openrouter/maker/model'])
})

test('a request for the free engine’s consent shows the card, and accepting selects the engine', async () => {
  const { page, button, called } = await openSetupPage(bench, {
    state: { quorlix: { supported: true, consented: false, requestConsent: true } },
    answers: { 'setup.quorlixConsent': () => ({ ok: true }) },
  })
  await page.getByLabel('이용약관에 동의합니다').check()
  await button('다음').click()
  // No second click is made: the selection has to follow from the accepted consent.
  expect(await called('setup.selectVendor')).toEqual(['setup.selectVendor', 'quorlix'])
})

test('the tool list loads on demand, is searched, and drops the answer of an earlier connection', async () => {
  // The markup in the first tool must appear as plain text. Its empty category puts it in the
  // group '기타'.
  const tools = [
    { name: '<img src=x>', title: '<img src=x>', description: '<script>실행 금지</script>', category: '' },
    { name: 'list_crm_coupons', title: '쿠폰 목록', description: '', category: 'CRM' },
  ]
  const late = later<object>()
  // Taken in order by shift(): a failure first, then the list, then an answer that the test holds
  // back.
  const answers = [{ ok: false, error: '네트워크 오류' }, { ok: true, tools }, late.answer]
  const { page, button, sees, send, push, sent } = await openSetupPage(bench, {
    answers: { 'setup.wrenfieldTools': () => answers.shift(), 'setup.wrenfieldConnect': refused('끊겼어요') },
  })
  // The page is open, but nothing is requested before the section is shown.
  expect(sent('wrenfieldTools')).toEqual([])
  await send('setup.onSection', 'wrenfield-tools')
  await sees('네트워크 오류')
  await button('새로고침').click()
  await sees('<script>실행 금지</script>')
  const groups = () => page.locator('#toolList h3').allTextContents()
  expect(await groups()).toEqual(['기타1개', 'CRM1개'])
  // These Latin letters occur in no field of either tool, yet the search is expected to find the
  // coupon list.
  await page.getByRole('searchbox').fill('znvhs')
  expect(await groups()).toEqual(['CRM1개'])
  // In the search field Escape clears the query and brings back both tools; the last check
  // confirms that the window was not asked to close.
  await page.keyboard.press('Escape')
  await sees('사용할 수 있는 도구 2개예요.')

  await button('새로고침').click()
  // The connection ends while the third request is still open, so the list released next belongs
  // to a connection that is gone.
  await push({ wrenfield: { status: 'disconnected', source: null, toolCount: null, error: null } })
  late.give({ ok: true, tools })
  await button('연결').click()
  await sees('연결 실패 · 끊겼어요')
  await sees('렌필드를 연결하면 도구 목록을 볼 수 있어요.')
  // No groups are shown, although the late answer was a successful one with two tools.
  expect([await groups(), sent('close')]).toEqual([[], []])
})

test('the Figma row follows its own login only', async () => {
  // The handler reads this variable at each request, so changing it later changes the next answer.
  let status = 'needs-auth'
  const { button, sees, send, called } = await openSetupPage(bench, {
    answers: {
      'setup.figmaStatus': () => ({ status, vendorLabel: 'Claude' }),
      'setup.figmaLogin': () => ({ ok: true }),
    },
  })
  await button('커넥터').click()
  await button('연결').click()
  // The page makes up the id itself, so the test takes it from the recorded request to send
  // matching events.
  const [, loginId] = await called('setup.figmaLogin')
  // A failure under a foreign id must leave the open login alone; the link shown afterwards proves
  // that it is still running.
  await send('setup.onFigmaLoginProgress', { loginId: 'of the chat', phase: 'failed' })
  await send('setup.onFigmaLoginProgress', { loginId, phase: 'url', url: 'https://login.example/' })
  await sees('링크 열기')
  // Set before the 'done' event, because that event makes the row ask for the status again.
  status = 'connected'
  await send('setup.onFigmaLoginProgress', { loginId, phase: 'done' })
  await sees(/^연결됨 · .* · Claude$/)
})

test('a refused setting springs back, and Escape closes an open list before the window', async () => {
  const { page, sees, sent } = await openSetupPage(bench, {
    answers: { 'setup.autoReview': refused('저장하지 못했어요.') },
  })
  await page.getByLabel('제어 화면').click()
  // This Escape closes the open theme list; the empty list of close requests below shows that it
  // went no further.
  await page.keyboard.press('Escape')
  await page.getByLabel('자동 검수').focus()
  await page.keyboard.press('Space')
  await sees('저장하지 못했어요.')
  // One selector checks both that the switch is on again and that it kept the focus after the
  // refusal.
  expect(await page.locator('#autoReview:checked:focus').count()).toBe(1)
  expect([sent('autoReview'), sent('close')]).toEqual([[[false]], []])
})

// Each row gives a status, the text expected for it and the button's label; a row without a label
// expects no action. A download without a progress value reads as 0%.
test.each<[UpdateStatus, string, string?]>([
  [{ available: false }, '최신 버전이에요 (1.0)'],
  [{ error: '끊김' }, '업데이트 확인 실패 · 끊김'],
  [{ available: true, version: '2.0', notes: '빨라요' }, '새 버전 2.0 · 빨라요', '지금 업데이트'],
  [{ available: true, version: '2.0', phase: 'downloading' }, '새 버전 2.0 내려받는 중… 0%'],
  [{ available: true, phase: 'ready', error: '공간 부족' }, '공간 부족', '지금 설치'],
  [
    { store: true, available: true, version: '2.0' },
    '새 버전 2.0이 Microsoft Store에 나왔어요 (지금 1.0)',
    'Store에서 업데이트',
  ],
  [{ store: true, latest: '1.0' }, '최신 버전이에요 (1.0) · Microsoft Store가 자동으로 업데이트해요', 'Store에서 확인'],
  [{ store: true, latest: '1.0', error: '끊김' }, 'Store 최신 버전 확인 실패 · 끊김', 'Store에서 확인'],
])('the update line for %j', (status, text, label) => {
  // The installed version is 1.0 in all the rows, which is where the '1.0' in the expected texts
  // comes from.
  const line = updateLine(status, '1.0')
  expect([line.text, line.action?.label]).toEqual([text, label])
})

test('one install request runs at a time, and declining its question frees the button', async () => {
  const [first, second] = [later<object>(), later<object>()]
  // The second answer turns into a rejection once it is released, so whatever value is given to it
  // only sets the moment of failure.
  const answers = [first.answer, second.answer.then(() => Promise.reject(new Error('접속 오류')))]
  const ready = { available: true, version: '2.0', phase: 'ready' } as const
  const { button, sees, push } = await openSetupPage(bench, {
    state: { update: ready },
    answers: { 'setup.installUpdate': () => answers.shift(), 'setup.checkUpdate': refused('끊겼어요') },
  })
  await button('정보').click()
  await button('지금 설치').click()
  await push({ update: { ...ready, phase: 'confirming' } })
  // Going from 'confirming' back to 'ready' is how a declined question shows, and it frees the
  // button although the first request is still unanswered.
  await push({ update: ready })
  await button('지금 설치').click()
  // The first request ends late, while the second is running, and must not free the button.
  first.give(ready)
  // An unrelated change makes the page draw again, so the check below sees the button after a full
  // sync.
  await push({ autoReview: false })
  expect(await button('설치 확인 중…').isDisabled()).toBe(true)
  second.give({})
  await sees('설치 요청에 실패했어요. 다시 시도해 주세요.')
  // Starting a check clears the install error, and its own failure then takes over the update
  // line.
  await button('업데이트 확인').click()
  await sees('업데이트 확인 실패 · 끊겼어요')
})

test('a speech model is downloaded with progress and stopped, and a setting is saved alone', async () => {
  // Sizes are shown in decimal units: 1.1e9 bytes as 1.1 GB, and 401e6 as 401 MB.
  const model = { name: 'Model', bytes: 1.1e9, installed: false, downloading: false }
  const settings = { language: 'ko', readAloud: false, voice: 'F1', speed: 1, pauseBeforeSend: 0 }
  const status = {
    supported: true,
    models: { stt: model, tts: { ...model, installed: true } },
    settings,
    voices: ['F1', 'M2'],
  }
  // Shared by two channels: stopping settles the download request itself with a failure, as no
  // other answer ends it.
  const download = later<object>()
  const { page, button, sees, send, called } = await openSetupPage(bench, {
    hash: 'voice',
    answers: {
      'voice.status': () => ({ ok: true, value: status }),
      'voice.download': () => download.answer,
      'voice.cancelDownload': () => download.give({ ok: false, error: '내려받기를 멈췄어요.' }),
      'voice.setSettings': (patch: object) => ({ ok: true, value: { ...settings, ...patch } }),
    },
  })
  await button('다운로드').click()
  await send('voice.onProgress', { kind: 'stt', received: 401e6, total: 1.1e9 })
  await sees('내려받는 중 401 MB / 1.1 GB')
  await button('멈추기').click()
  await sees('내려받기를 멈췄어요.')
  // After the stop, the progress gives way to the size of the model again.
  await sees('다운로드 크기: 1.1 GB')
  await button('1.5×').click()
  await page.getByRole('button', { name: '1.5×', pressed: true }).waitFor()
  // The request carries the changed field alone, not the whole settings object.
  expect(await called('voice.setSettings')).toEqual(['voice.setSettings', { speed: 1.5 }])
})

test('onboarding is only started again after a question', async () => {
  const { page, button, called, sent } = await openSetupPage(bench, { hash: 'settings' })
  // The end of loading takes the focus from no one.
  await page.waitForLoadState()
  // The selector requires the focus, so this fails if loading has moved it elsewhere. The arrow
  // key then leads to the tab with the button for onboarding.
  await page.locator('[data-tab=appearance]:focus').press('ArrowUp')
  await button('온보딩 다시 보기').click()
  await button('취소').click()
  // Neither opening the question nor cancelling it may send the reset.
  expect(sent('resetOnboarding')).toEqual([])
  await button('온보딩 다시 보기').click()
  await button('다시 하기').click()
  await called('setup.resetOnboarding')
})

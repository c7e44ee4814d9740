/*
 * Runs the computer tools and the real Mac driver against a scripted desktop that logs each
 * action. Most tests call tools by name, compare the answer text, and then compare the log, since
 * an answer could claim something that didn't happen. The desktop can be changed between calls to
 * stand for a user, a lost permission or a lost reply. Several connections to one desktop act as
 * several tasks.
 */
import { describe, expect, test, vi } from 'vitest'
import { macWindow, startScriptedMac } from '../../../test/support/scripted-mac.js'
import { ABORTED, McpInputError, NOT_INSTRUCTION } from '../server/tool-results.js'
import { WINDOWS_UNSUPPORTED } from './computer-gate.js'
import { ACCESSIBILITY_HELP, DISABLED_REFUSAL, labelOf } from './computer-texts.js'
import { buildComputerTools } from './computer-tools.js'
import { createMacComputerDriver } from './mac-driver.js'

type Options = Partial<Parameters<typeof buildComputerTools>[0]>

/**
 * Sets up one desktop and a first task on it. Each connect makes a new driver and new tool state,
 * such as the last screenshot and the last app seen, while the desktop and its action log are
 * shared.
 */
function open() {
  const mac = startScriptedMac()
  /** One task's tools. A call returns the text of its result, or of its input error. */
  function connect(options: Options = {}) {
    const driver = createMacComputerDriver({ shell: mac.shell, workspaceDir: mac.folder })
    // The options come last, so a test can replace the driver or the platform. The empty sleep
    // removes the pause before the window is read again.
    const tools = buildComputerTools({ driver, platform: 'darwin', sleep: async () => {}, ...options })
    // An input error becomes text with its own prefix, which tells it apart from a failed result.
    // Any other rejection is passed on and fails the test.
    return (name: string, values = {}, signal = new AbortController().signal) =>
      tools
        .find((tool) => tool.name === `computer_${name}`)!
        .handler(values, { signal })
        .then(
          ({ content: [first] }) => (first?.type === 'text' ? first.text : ''),
          (error) => (error instanceof McpInputError ? `입력 오류: ${error.message}` : Promise.reject(error)),
        )
  }
  return { ...mac, connect, call: connect() }
}

test('a label is one short line of whole characters', () => {
  // The second name is empty, so the role takes its place. The third is two units too long and has
  // an emoji right at the cut.
  const labels = [' 저장\n\u200b하기 ', '', `${'가'.repeat(118)}😀😀`].map((name) => labelOf({ name, role: 'AXRow' }))
  expect(labels).toEqual(['"저장 하기"', '"AXRow"', `"${'가'.repeat(118)}…"`])
})

// The desktop is scripted, so these tests also run on systems other than macOS; only Windows is
// skipped.
describe.skipIf(process.platform === 'win32')('on a Mac', () => {
  test('reads apps and windows, and operates their elements', async () => {
    const { connect, actions } = open()
    const seen: string[] = []
    // This connection replaces the default one, because only the callback given here can record
    // the changes of app.
    const call = connect({ onFocusChange: ({ name }) => seen.push(name) })
    expect(await call('apps')).toBe(
      `앱 2개 (* 전면)\n${NOT_INSTRUCTION}\n* Notes — "메모", "발주서"\n- Finder — "문서"`,
    )
    expect((await call('snapshot')).split('\n')).toEqual([
      NOT_INSTRUCTION,
      '앱: Notes — 창: 메모',
      '창 1/2 (다른 창은 computer_snapshot의 window_index로 선택)',
      '요소 4개',
      'c1 AXButton "저장" (10,20 80×30)',
      'c2 AXTextField "제목" = "회의록" (10,60 200×20) [focused]',
      'c3 AXStaticText = "안내" (10,110 50×20)',
      'c4 AXTextField "암호" (70,110 50×20) [비밀,disabled]',
    ])
    // Spaces at the ends, shell syntax, an emoji, a line break and U+212B, which Unicode
    // normalization would turn into another character. The field must get the text exactly as it
    // is.
    const text = ' 한글 `$(id)` 😀\n\u212b\t'
    const typed = await call('type', { ref: 'c2', text })
    expect(typed).toMatch(/^"제목"에 입력했어요\(value\)\. 앱이 받아들였는지는 .* 결과로 확인해 주세요\.\n/)
    expect(typed).toContain(`"제목" = "${text}"`)
    expect(await call('click', { ref: 'c1', double: true })).toMatch(/^"저장"을 눌렀어요\(click-at\)\./)

    // From here refs belong to the second window, so c2 is the delete button and no longer the
    // title field. The window stays selected, and the answer to the click shows 2/2 again.
    // Focusing an app sets it back to 1.
    await call('snapshot', { window_index: 2 })
    expect(await call('click', { ref: 'c2' })).toMatch(/^"삭제"을 눌렀어요\(press\)\..*창 2\/2/s)
    // The tool trims the name, and the lower case still finds Finder. The answer uses the app's
    // own spelling.
    expect(await call('focus', { name: ' finder ' })).toMatch(/^Finder을 전면에 띄웠어요\..*창 1\/1/s)
    expect(await call('press', { key: 'Cmd+S' })).toMatch(/^Cmd\+S 키를 눌렀어요\./)
    await call('scroll', { direction: 'down' })
    // The first app that a task sees is not reported as a change, so Notes is missing here.
    expect(seen).toEqual(['Finder'])
    // The double click appears as two clicks on the middle of the button: 10 + 80/2 = 50 and 20 +
    // 30/2 = 35. The scroll had no amount, so it uses the default of 3, with a minus for down.
    expect(actions()).toEqual([
      ['set', '제목', text],
      ['click', 50, 35],
      ['click', 50, 35],
      ['press', '삭제', 10, 60, 80, 30],
      ['focus', 'Finder'],
      ['key', 1, 'command down'],
      ['scroll', -3, 0, 1300, 200],
    ])
  })

  test('says that an app built on a browser may not describe what it shows', async () => {
    const { call, change } = open()
    const title = { role: 'AXStaticText', value: '채널', at: [300, 0, 90, 20] }
    const close = { role: 'AXButton', subrole: 'AXCloseButton', at: [5, 5, 10, 10] }
    const web = { role: 'AXGroup', at: [0, 20, 800, 580] }
    change(({ apps }) => {
      apps[0]!.windows = [macWindow('채널', [close, title, web])]
    })
    const hint = 'computer_screenshot으로 확인하세요.'
    expect(await call('snapshot')).toContain(hint)
    // One button that is not part of the title bar is enough to make the hint go away.
    change(({ apps }) => apps[0]!.windows[0]!.children!.push({ role: 'AXButton', title: '보내기', at: [9, 99, 9, 9] }))
    expect(await call('snapshot')).not.toContain(hint)
  })

  test('clicks a point of the last screenshot, on its display, while its window is in front', async () => {
    const { call, change, actions } = open()
    change((desktop) => Object.assign(desktop, { front: 20 }))
    expect(await call('screenshot')).toMatch(/^스크린샷 1600×200px\. 전면 앱: Finder\..*1px = 화면 2pt/)
    // The width itself, 1600, would still be accepted; 1601 is the first whole number outside.
    expect(await call('click_at', { x: 1601, y: 1 })).toBe('입력 오류: 좌표는 그림 안(0~1600, 0~200)이어야 해요.')
    expect(await call('click_at', { x: 60.4, y: 20 })).toMatch(/^\(60\.4, 20\) "발송"를 눌렀어요\./)
    // Only the title changes and the process stays the same, which is already enough to make the
    // picture out of date.
    change(({ apps }) => Object.assign(apps[1]!.windows[0]!, { title: '휴지통' }))
    expect(await call('click_at', { x: 1, y: 1 })).toContain('입력 오류: 그림을 찍은 뒤 앱이나 창이 바뀌었어요')
    // The refusal above also dropped the screenshot, so the same click now gets a different
    // answer: take one first.
    expect(await call('click_at', { x: 1, y: 1 })).toContain('입력 오류: 먼저 computer_screenshot')
    // The display starts at x = 1000 and one pixel is 2 points: 1000 + 60.4 × 2 = 1120.8, rounded
    // to 1121, and 20 × 2 = 40. The three refused clicks left no trace.
    expect(actions()).toEqual([['click', 1121, 40]])
  })

  test('what is refused touches nothing', async () => {
    const { call, connect, granted, prompts, actions } = open()
    // Without a snapshot the refs below would be unknown, and the cases for c1 to c3 would stop at
    // that check instead of their own.
    await call('snapshot')
    // Some cases get past the tool and are refused by the driver: c3 has a role that may take text
    // but can't be set, and a scroll amount of 101 is a whole number. A window_index of null is
    // refused because the default of 1 replaces only undefined. A submit of 1 counts as true. The
    // direction must match exactly, so 'UP' fails. With both clear: false and submit: true, the
    // answer is about clear, which is checked first.
    const refused: [string, object, string][] = [
      ['focus', { name: ' ' }, '입력 오류: name이 필요해요.'],
      ['focus', { name: 'Dock' }, '실패: 앱을 찾지 못했어요.'],
      ['snapshot', { window_index: null }, '입력 오류: 창 번호가'],
      ['click', {}, '입력 오류: ref가 필요해요.'],
      ['click', { ref: 'c99' }, '입력 오류: c99는 마지막 스냅샷에 없어요.'],
      ['type', { ref: 'c2', text: 'a'.repeat(4001) }, '입력 오류: text는 4000자'],
      ['type', { ref: 'c1', text: 'a' }, '실패: "저장"(AXButton)은 입력칸이 아니에요.'],
      ['type', { ref: 'c2', text: 'a', clear: false, submit: true }, '실패: 기존 내용을'],
      ['type', { ref: 'c2', text: 'a', submit: 1 }, '실패: 입력 뒤 Enter를'],
      ['type', { ref: 'c3', text: 'a' }, '실패: 이 입력란에는 값을 직접'],
      ['press', { key: 'Hyper+Q' }, '입력 오류: 지원하지 않는 키예요: Hyper+Q'],
      ['scroll', { direction: 'UP' }, '입력 오류: direction은'],
      ['scroll', { direction: 'up', amount: 101 }, '실패: 스크롤 방향이나 횟수가'],
      ['click_at', { x: '1', y: 1 }, '입력 오류: x, y 숫자가'],
    ]
    for (const [name, values, answer] of refused) expect(await call(name, values)).toContain(answer)

    const enter = ['press', { key: 'Enter' }] as const
    // The platform and the setting are checked before any step runs, so these two answers don't
    // depend on permissions.
    expect(await connect({ platform: 'linux' })(...enter)).toBe(`실패: ${WINDOWS_UNSUPPORTED}`)
    expect(await connect({ isEnabled: () => false })(...enter)).toBe(`실패: ${DISABLED_REFUSAL}`)
    granted.screen = false
    expect(await call('screenshot')).toContain('실패: 화면 기록 권한이 없어요.')
    // Being refused for the missing permission also makes the system ask for it, once.
    expect(prompts).toEqual(['screen'])
    // Turning the permission on in the middle of a run is not enough: the answer still asks for a
    // restart of the app.
    granted.screen = true
    expect(await call('screenshot')).toContain('Wrenfield를 다시 시작해 주세요.')
    granted.accessibility = false
    expect(await call(...enter)).toBe(`실패: ${ACCESSIBILITY_HELP}`)
    // The log covers all three connections, because they share the desktop.
    expect(actions()).toEqual([])
  })

  test('an action whose reply or next snapshot is lost happens once, and the answer says so', async () => {
    const { call, change, actions } = open()
    await call('snapshot')
    // From here the desktop carries out an action but its answer doesn't arrive, so the tools
    // can't know whether it worked.
    change((desktop) => Object.assign(desktop, { losesReplies: true }))
    expect(await call('click', { ref: 'c1' })).toContain('실패: 클릭이 적용됐는지 확인할 수 없어요.')
    // An empty text is valid and means to empty the field; only a value that is not a string
    // counts as missing.
    expect(await call('type', { ref: 'c2', text: '' })).toContain('실패: 값이 적용됐는지 확인할 수 없어요.')
    expect(await call('scroll', { direction: 'left' })).toContain('실패: 스크롤이 적용됐는지 확인할 수 없어요.')
    // If the result said that it didn't run, an agent would send the message or pay again.
    expect(await call('press', { key: 'Enter' })).toContain('실패: 키 입력이 적용됐는지 확인할 수 없어요.')
    expect(await call('click', { ref: 'c1', double: true })).toContain('실패: 클릭이 적용됐는지 확인할 수 없어요.')
    await call('screenshot')
    expect(await call('click_at', { x: 1, y: 1 })).toContain('실패: 클릭이 적용됐는지 확인할 수 없어요.')
    // Now replies arrive again, but one element of the window can't be read. The click goes
    // through, and it is the snapshot after it that fails.
    change((desktop) => {
      desktop.losesReplies = false
      desktop.apps[0]!.windows[0]!.children![2]!.refuses = true
    })
    expect(await call('click', { ref: 'c1' })).toBe(
      '"저장"을 눌렀어요(press). 스냅샷 갱신에 실패했어요. 동작을 반복하지 말고 computer_snapshot으로 화면을 다시 읽어 주세요.',
    )
    // One entry for each call, in order, except that the double click gives two. A second entry
    // for any other call would mean that the tools had tried again on their own.
    expect(actions().map(([kind]) => kind)).toEqual([
      'press',
      'set',
      'scroll',
      'key',
      'click',
      'click',
      'click',
      'press',
    ])
  })

  test('a read that is too large to send is refused, not cut', async () => {
    const { connect, shell } = open()
    // This letter takes three bytes in UTF-8, so the title has 9 MiB, over the limit of 8 MiB. Its
    // 3 Mi characters alone would be under it, so the test also shows that bytes are counted.
    const apps = [{ name: 'Notes', windows: ['가'.repeat(3 * 1024 * 1024)] }]
    const driver = createMacComputerDriver({ shell, runOsascript: async () => JSON.stringify(apps) })
    expect(await connect({ driver })('apps')).toMatch(/^실패: 화면 읽기 결과가 전송 크기 한도를/)
  })

  test('a key goes only to the app that its task has seen last', async () => {
    const { call, connect, actions } = open()
    const other = connect()
    // It has seen none yet.
    expect(await call('press', { key: 'Escape' })).toContain('Escape 키를 눌렀어요.')
    await call('focus', { name: 'Notes' })
    // The other task takes the front. The first one still has Notes as the app it saw last, so its
    // next key or scroll would land in the wrong app.
    await other('focus', { name: 'Finder' })
    for (const [name, values] of [
      ['press', { key: 'Enter' }],
      ['scroll', { direction: 'down' }],
    ] as const) {
      expect(await call(name, values)).toContain('실패: 지금 맨 앞의 앱은 Finder인데')
    }
    expect(await other('press', { key: 'Tab' })).toContain('Tab 키를 눌렀어요.')
    // Reading the window is enough to make Finder the known app of this task; it doesn't have to
    // focus it.
    await call('snapshot')
    expect(await call('press', { key: 'Enter' })).toContain('Enter 키를 눌렀어요.')
    // Escape, the two focus calls, Tab and Enter. The refused key and scroll are not in the list.
    expect(actions().map(([kind]) => kind)).toEqual(['key', 'focus', 'focus', 'key', 'key'])
  })

  test('tasks take turns, and a stop reaches only its own calls, right up to the action', async () => {
    const { call, connect, shell, actions } = open()
    await call('snapshot')
    const stop = new AbortController()
    const driver = createMacComputerDriver({ shell })
    // Stops the task just after the front app has been read, which is the last step before the
    // check that precedes the key. A check made only at the start of the call would let the key
    // through.
    const frontmostApp = vi.fn(() => driver.frontmostApp().finally(() => stop.abort()))
    const stopped = connect({ driver: { ...driver, frontmostApp } })
    // Reads the counter as soon as the scroll has answered. If the calls overlapped, the stopped
    // task would already have asked for the front app.
    const scrolled = call('scroll', { direction: 'up' }).then(() => frontmostApp.mock.calls.length)
    // None of these is awaited before the next begins, so the shared queue has to put them in
    // order.
    const [readsMeanwhile, ...answers] = await Promise.all([
      scrolled,
      stopped('press', { key: 'a' }, stop.signal),
      stopped('focus', { name: 'Finder' }, stop.signal),
      call('press', { key: 'Tab' }),
    ])
    expect(readsMeanwhile).toBe(0)
    // The first call is stopped halfway. The second finds its signal already aborted when its turn
    // comes and does nothing. The last belongs to a task that nobody stopped, and a failed call
    // before it doesn't block the queue.
    expect(answers).toEqual([`실패: ${ABORTED}`, `실패: ${ABORTED}`, expect.stringContaining('Tab 키를 눌렀어요.')])
    expect(actions()).toEqual([
      ['scroll', 3, 0, 400, 300],
      ['key', 48],
    ])
  })
})

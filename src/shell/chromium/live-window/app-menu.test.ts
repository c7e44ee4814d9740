/*
 * Checks which key presses trigger a shortcut, first with `matchesShortcut` alone and then through
 * a whole menu with hidden, disabled and page-handled items. Both tests write key presses as short
 * strings, which `press` turns into KeyInput objects.
 */
import { expect, test, vi } from 'vitest'
import { createAppMenu, matchesShortcut } from './app-menu.js'
import type { KeyInput } from './protocol.js'

/** "ctrl+shift KeyR ㄱ": what is held down, the key's place, and what it types. */
function press(text: string): KeyInput {
  // The first word is needed even when nothing is held. In "- F11 F11" it is "-", which names no
  // modifier, so all four flags are false.
  const [held = '', code = '', key = ''] = text.split(' ')
  const has = (name: string) => held.split('+').includes(name)
  const modifiers = { ctrl: has('ctrl'), alt: has('alt'), shift: has('shift'), meta: has('meta') }
  // 3 is the DOM's location for the number pad. It makes "+" read as "num+", which "numadd" stands
  // for.
  const location = code.startsWith('Numpad') ? 3 : 0
  return { down: true, key, code, keyCode: 0, location, repeat: false, text: '', modifiers }
}

test.each([
  ['CmdOrCtrl+R', 'ctrl KeyR r', true],
  ['CmdOrCtrl+R', 'ctrl KeyR ㄱ', true],
  ['CmdOrCtrl+R', 'ctrl+shift KeyR R', false],
  ['CmdOrCtrl+R', '- KeyR r', false],
  ['CmdOrCtrl+,', 'ctrl Comma ,', true],
  ['CmdOrCtrl+Plus', 'ctrl+shift Equal +', true],
  ['CmdOrCtrl+Plus', 'ctrl Equal =', false],
  ['CmdOrCtrl+=', 'ctrl Equal =', true],
  ['CmdOrCtrl+numadd', 'ctrl NumpadAdd +', true],
  ['CmdOrCtrl+0', 'ctrl Digit0 0', true],
  ['F11', '- F11 F11', true],
])('%s and the keys "%s": %s', (shortcut, keys, expected) => {
  expect(matchesShortcut(shortcut, press(keys))).toBe(expected)
})

test('shortcuts work for hidden items, and editing keys stay with the page', () => {
  const [click, off, doRole] = [vi.fn(), vi.fn(), vi.fn()]
  const menu = createAppMenu(doRole, { platform: 'linux' })
  menu.set([
    { role: 'editMenu', label: '편집', submenu: [{ role: 'copy', label: '복사' }, { type: 'separator' }] },
    {
      label: '보기',
      submenu: [
        { label: '새로고침', accelerator: 'CmdOrCtrl+R', click },
        { label: '꺼짐', accelerator: 'CmdOrCtrl+D', enabled: false, click: off },
        { role: 'togglefullscreen', accelerator: 'CmdOrCtrl+=', visible: false },
      ],
    },
  ])
  // The second press runs the hidden item by its own accelerator, which replaces the role's F11.
  expect(['ctrl KeyR r', 'ctrl Equal =', 'ctrl KeyC c'].map((keys) => menu.press(press(keys)))).toEqual([
    true,
    true,
    false,
  ])
  // A disabled item still takes its key, but its click isn't run.
  menu.press(press('ctrl KeyD d'))
  expect([click.mock.calls.length, off.mock.calls.length, doRole.mock.calls]).toEqual([1, 0, [['togglefullscreen']]])
  expect(menu.lines().map(({ label, lines }) => [label, lines.map((line) => line.label)])).toEqual([
    ['편집', ['복사', '']],
    ['보기', ['새로고침', '꺼짐']],
  ])
})

/*
 * Tests the UI state against a real ui.json in a temporary folder that is new for each test. The
 * cases write raw text to the file and read it through the getters, or call setters and examine
 * what is on disk afterwards. The width limits are also tested directly, without a file.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { clampPanelWidth, clampTaskRailWidth, makeUiState } from './ui-state.js'

let folder: string
let file: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ui-state-'))
  file = join(folder, 'ui.json')
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * Each call makes a new state, so nothing cached from an earlier read can hide what the file says.
 * The warning is silenced because some cases hold invalid content.
 */
const settings = () => {
  const state = makeUiState(folder, { warn: () => {} })
  return {
    panel: state.panelWidth(),
    railOpen: state.taskRailOpen(),
    rail: state.taskRailWidth(),
    themes: state.themes(),
    pins: state.pinOrder(),
    review: state.autoReview(),
    notify: state.workInboxNotify(),
    scope: state.browserScope(),
  }
}
const defaults = {
  panel: 400,
  railOpen: true,
  rail: 256,
  themes: { controls: 'system', wrenfield: 'light' },
  pins: [],
  review: true,
  notify: true,
  scope: null,
}

// A null width becomes 320, not the default 400: it converts to 0, which the minimum then raises.
// The text "no" leaves the rail open, since only a stored `false` closes it. An unknown theme
// falls back alone, without affecting the valid one beside it.
test.each([
  { text: null, changed: {} },
  { text: '{broken', changed: {} },
  { text: 'null', changed: {} },
  { text: '{"panelWidth":null,"taskRailOpen":"no","pinOrder":"b,a","browserScope":3}', changed: { panel: 320 } },
  {
    text: '{"panelWidth":550,"taskRailWidth":999,"taskRailOpen":false,"themes":{"controls":"unknown","wrenfield":"dark"}}',
    changed: { panel: 550, rail: 360, railOpen: false, themes: { controls: 'system', wrenfield: 'dark' } },
  },
  {
    text: '{"themes":[],"pinOrder":["b","a","b","",42,null],"autoReview":false,"browserScope":"work"}',
    changed: { pins: ['b', 'a'], review: false, scope: 'work' },
  },
])('$text reads with defaults where it says nothing usable', ({ text, changed }) => {
  if (text) writeFileSync(file, text)
  expect(settings()).toEqual({ ...defaults, ...changed })
})

test('widths are kept within their bounds', () => {
  // The bound 300 lies below the minimum of 320 and is ignored, so 999 stays; the bound 700
  // applies.
  const panel = [['abc'], [10], [999, 700], [999, 300], [555.6], [undefined]] as const
  expect(panel.map(([width, max]) => clampPanelWidth(width, max))).toEqual([400, 320, 700, 999, 556, 400])
  // A given bound replaces the usual 360, so 500 passes under 800. A bound of 100 is raised to the
  // minimum, which gives 200.
  const rail = [[undefined], [10], [999], [300, 240], [300, 100], [500, 800]] as const
  expect(rail.map(([width, max]) => clampTaskRailWidth(width, max))).toEqual([256, 200, 360, 240, 200, 500])
})

test('a change keeps every other field, also unknown ones and those of another running copy', () => {
  writeFileSync(file, '{"future":1,"panelWidth":520}')
  const one = makeUiState(folder)
  const other = makeUiState(folder)
  // This read fills the cache of `one`. The later read must notice that `other` has changed the
  // file since.
  expect(one.pinOrder()).toEqual([])
  other.setPinOrder(['a', 'a', 'b'])
  one.setTheme('controls', 'dark')
  expect(one.pinOrder()).toEqual(['a', 'b'])
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
    future: 1,
    panelWidth: 520,
    pinOrder: ['a', 'b'],
    themes: { controls: 'dark', wrenfield: 'light' },
  })
})

// `__proto__` is refused because a target must be an own key of the default themes. The empty
// folder shows that the check comes before any write.
test.each([
  ['other', 'dark'],
  ['controls', 'unknown'],
  ['__proto__', 'dark'],
  ['wrenfield', null],
])('the theme %s: %s is refused and nothing is written', (target, value) => {
  expect(() => makeUiState(folder).setTheme(target as never, value as never)).toThrow(
    '화면과 테마를 다시 선택해 주세요.',
  )
  expect(readdirSync(folder)).toEqual([])
})

test('a change that fails leaves the old choice', () => {
  const state = makeUiState(folder)
  state.setTheme('controls', 'light')
  state.setPinOrder(['a'])
  // A folder in this place makes the writes below throw, while ui.json itself stays readable.
  mkdirSync(join(folder, 'ui.json.tmp'))
  expect(() => state.setTheme('controls', 'dark')).toThrow()
  expect(() => state.setPinOrder(['b'])).toThrow()
  expect([state.themes().controls, state.pinOrder()]).toEqual(['light', ['a']])
})

test('what a damaged file held is kept beside the new one', () => {
  writeFileSync(file, '{"pinOrder":["a","b"')
  const warnings: string[] = []
  const state = makeUiState(folder, { warn: (text) => warnings.push(text) })
  // Two getters read the damaged file, yet only one warning is given per state.
  expect([state.taskRailOpen(), state.autoReview(), warnings.length]).toEqual([true, true, 1])
  state.setTaskRailOpen(false)
  // Nothing of the damaged content is merged, so the new file holds just the changed field.
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ taskRailOpen: false })
  expect(readFileSync(`${file}.damaged-1`, 'utf8')).toBe('{"pinOrder":["a","b"')
})

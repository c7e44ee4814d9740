import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { messageOf } from '../../shared/message-of.js'
import type { Rectangle, Shell } from '../../shell/shell.js'
import {
  type ComputerItem,
  MAX_ITEMS_DEFAULT,
  readRows,
  rowToItem,
  TEXT_ROLES,
  wholeWithin,
} from './accessibility-items.js'
import { captureDisplay, type DisplayFacilities } from './capture-display.js'
import {
  isRefusal,
  type RefusalReason,
  SetValueUnsupportedError,
  VALUE_UNCONFIRMED,
  WINDOW_INDEX_ERROR,
} from './computer-errors.js'
import { canTypeWithoutClipboard, keyChord } from './key-chord.js'
import { defaultRun, type RunOsascript, runScript } from './run-script.js'

const FOCUS_WAIT_MS = 2_000
const FOCUS_POLL_MS = 100
// A traversal within these limits ends before osascript's time limit.
const MAX_DEPTH = 12
const DEFAULT_BUDGET = 1_500
const MAX_BUDGET = 3_000
const MAX_SCROLL_LINES = 100
const BEFORE_ACTION: RefusalReason[] = ['access', 'frontApp', 'window', 'ambiguousWindow', 'element']
const CLICK_UNCONFIRMED = '클릭이 적용됐는지 확인할 수 없어요. 화면을 확인해 주세요.'
const KEY_UNCONFIRMED = '키 입력이 적용됐는지 확인할 수 없어요. 화면을 확인해 주세요.'
const SCROLL_UNCONFIRMED = '스크롤이 적용됐는지 확인할 수 없어요. 화면을 확인해 주세요.'
export const SCROLL_DIRECTIONS = ['up', 'down', 'left', 'right']

export interface FrontApp {
  name: string
  pid: number
  windowTitle: string
}

export interface AppEntry {
  name: string
  pid: number
  bundleId: string
  frontmost: boolean
  visibleWindows: number
  windows: string[]
}

export interface ComputerSnapshot {
  app: string
  pid: number
  windowTitle: string
  items: ComputerItem[]
  truncated: boolean
  truncationReasons: ('depth' | 'visit_limit' | 'item_limit')[]
  windowCount: number
  windowIndex: number
  count: number
}

type SnapshotAnswer = Omit<ComputerSnapshot, 'items' | 'count'> & { rows: unknown; windowIdentity: unknown }

interface RefEntry {
  item: ComputerItem
  /** Lets the script find the element again and verify that it is the same one. */
  identification: object
}

/** The input is refused when another app is frontmost by then. */
interface Expectation {
  expectPid?: number | null
}

export interface ComputerShell extends DisplayFacilities {
  systemPreferences: Pick<Shell['systemPreferences'], 'isTrustedAccessibilityClient' | 'getMediaAccessStatus'>
}

interface Options {
  shell: ComputerShell
  /** Screenshots are saved here. */
  workspaceDir?: string
  runOsascript?: RunOsascript
  now?: () => number
}

export const isWindowIndex = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 1

function checkPoint(x: number, y: number) {
  if (!Number.isFinite(x) || !Number.isFinite(y)) throw new Error('화면 좌표가 올바르지 않아요.')
}

/** Reads and operates other macOS apps. No action is ever repeated, or replaced by one with another target. */
export function createMacComputerDriver({
  shell,
  workspaceDir = process.cwd(),
  runOsascript = defaultRun,
  now = Date.now,
}: Options) {
  let refs = new Map<string, RefEntry>()
  let generation = 0

  const run = <Answer>(op: string, values?: object) => runScript<Answer>(runOsascript, op, values)
  const listApps = () => run<AppEntry[]>('list')
  const frontmostApp = () => run<FrontApp>('front')

  /** After any failure but the given refusals the action may have happened, and the message says so. */
  async function runConfirmed(op: string, values: object, unconfirmed: string, rethrown = BEFORE_ACTION) {
    try {
      if ((await run(op, values)) === true) return
    } catch (error) {
      if (isRefusal(error, ...rethrown)) throw error
    }
    throw new Error(unconfirmed)
  }

  function entryOf(ref: string) {
    const entry = refs.get(ref)
    if (!entry) throw new Error('요소를 찾을 수 없어요. 스냅샷을 다시 읽어 주세요.')
    return entry
  }

  return {
    async permissions() {
      try {
        return {
          accessibility: shell.systemPreferences.isTrustedAccessibilityClient(false) ? 'granted' : 'denied',
          screen: shell.systemPreferences.getMediaAccessStatus('screen'),
        }
      } catch (cause) {
        throw new Error('권한 상태를 확인하지 못했어요.', { cause })
      }
    },

    /** macOS asks the user, and lists the app in its settings, only once a program tries to capture the screen. */
    async askForScreenRecording() {
      const thumbnailSize = { width: 1, height: 1 }
      await shell.desktopCapturer.getSources({ types: ['screen'], thumbnailSize }).catch(() => {})
    },

    listApps,
    frontmostApp,
    focusedItem: async () => rowToItem(await run('focused')),

    async itemAt(x: number, y: number) {
      checkPoint(x, y)
      return rowToItem(await run('hitTest', { x, y }))
    },

    async focusApp(name: string) {
      const apps = await listApps()
      const app =
        apps.find((one) => one.name === name) ?? apps.find((one) => one.name.toLowerCase() === name.toLowerCase())
      if (!app) throw new Error('앱을 찾지 못했어요.')
      await run('focus', { pid: app.pid })
      const deadline = performance.now() + FOCUS_WAIT_MS
      do {
        const front = await frontmostApp()
        if (front.pid === app.pid) return front
        await sleep(FOCUS_POLL_MS)
      } while (performance.now() < deadline)
      throw new Error('앱을 전면으로 가져오지 못했어요.')
    },

    /** Drops the refs of the last snapshot, also when it fails. */
    async snapshot({
      maxItems = MAX_ITEMS_DEFAULT,
      depth = MAX_DEPTH,
      budget = DEFAULT_BUDGET,
      windowIndex = 1,
    } = {}): Promise<ComputerSnapshot> {
      refs = new Map()
      const started = ++generation
      if (!isWindowIndex(windowIndex)) throw new Error(WINDOW_INDEX_ERROR)
      const answer = await run<SnapshotAnswer | null>('snapshot', {
        windowIndex,
        depth: wholeWithin(depth, 0, MAX_DEPTH, MAX_DEPTH),
        budget: wholeWithin(budget, 1, MAX_BUDGET, DEFAULT_BUDGET),
      })
      const { entries, truncated } = readRows(answer?.rows, maxItems)
      const { app, pid, windowTitle, windowCount, windowIdentity, truncationReasons } = answer!
      if (started === generation) {
        for (const { item, path, identity } of entries) {
          refs.set(item.ref, { item, identification: { pid, windowIndex, path, identity, windowIdentity } })
        }
      }
      return {
        app,
        pid,
        windowTitle,
        items: entries.map(({ item }) => item),
        truncated: truncated || truncationReasons.length > 0,
        truncationReasons: truncated ? [...truncationReasons, 'item_limit'] : truncationReasons,
        windowCount,
        windowIndex,
        count: entries.length,
      }
    },

    resolveRef: async (ref: string) => refs.get(ref)?.item ?? null,

    async click(ref: string, { double = false } = {}) {
      const { item, identification } = entryOf(ref)
      if (double) {
        const { x, y, w, h } = item.bounds
        const values = { ...identification, x: x + w / 2, y: y + h / 2, double }
        await runConfirmed('clickElementAt', values, CLICK_UNCONFIRMED)
        return { ok: true, method: 'click-at' }
      }
      await runConfirmed('pressElement', identification, CLICK_UNCONFIRMED)
      return { ok: true, method: 'press' }
    },

    async setValue(ref: string, text: string) {
      const { item, identification } = entryOf(ref)
      if (!TEXT_ROLES.has(item.role)) throw new SetValueUnsupportedError()
      await runConfirmed('setValue', { ...identification, text }, VALUE_UNCONFIRMED, ['ambiguousWindow'])
      return { ok: true }
    },

    async typeText(text: unknown, { expectPid = null }: Expectation = {}) {
      if (typeof text !== 'string') throw new Error('입력할 글자가 올바르지 않아요.')
      if (!canTypeWithoutClipboard(text)) {
        throw new Error(
          '클립보드 내용을 보존하려고 200자 이하의 인쇄 가능한 ASCII 문자만 직접 입력할 수 있어요. 값을 직접 설정할 수 있는 입력란의 참조를 사용하거나 직접 입력해 주세요.',
        )
      }
      if (text) await runConfirmed('type', { text, expectPid }, KEY_UNCONFIRMED)
      return { ok: true, method: 'keystroke', clipboardRestored: true }
    },

    async press(chord: string, { expectPid = null }: Expectation = {}) {
      await runConfirmed('key', { ...keyChord(chord), expectPid }, KEY_UNCONFIRMED)
      return { ok: true }
    },

    async clickAt(x: number, y: number, { double = false, expectPid = null }: Expectation & { double?: boolean } = {}) {
      checkPoint(x, y)
      await runConfirmed('clickAt', { x, y, double, expectPid }, CLICK_UNCONFIRMED)
      return { ok: true }
    },

    async scroll(direction: string, amount = 3, { expectPid = null }: Expectation = {}) {
      const isAmount = Number.isInteger(amount) && amount >= 1 && amount <= MAX_SCROLL_LINES
      if (!SCROLL_DIRECTIONS.includes(direction) || !isAmount)
        throw new Error('스크롤 방향이나 횟수가 올바르지 않아요.')
      const vertical = { up: amount, down: -amount }[direction] ?? 0
      const horizontal = { left: amount, right: -amount }[direction] ?? 0
      await runConfirmed('scroll', { vertical, horizontal, expectPid }, SCROLL_UNCONFIRMED)
      return { ok: true }
    },

    async screenshot({ maxWidth = 1_600 } = {}) {
      if (!Number.isFinite(maxWidth) || maxWidth < 1) throw new Error('스크린샷 너비가 올바르지 않아요.')
      const window = await run<Rectangle | null>('windowBounds').catch((error) => {
        if (isRefusal(error, 'access')) throw error
        return null
      })
      const filePath = join(workspaceDir, `computer-${new Date(now()).toISOString().replaceAll(':', '-')}.png`)
      try {
        return await captureDisplay(shell, { window, maxWidth, filePath })
      } catch (error) {
        console.warn('[computer] 스크린샷 실패:', messageOf(error))
        throw new Error('스크린샷을 저장하지 못했어요.')
      }
    },
  }
}

export type ComputerDriver = ReturnType<typeof createMacComputerDriver>

import { setTimeout as wait } from 'node:timers/promises'
import type { ToolDefinition, ToolResult } from '../../shared/tools.js'
import { defineTool } from '../server/define-tool.js'
import { ABORTED, failResult, imageResult, McpInputError, NOT_INSTRUCTION, textResult } from '../server/tool-results.js'
import { MAX_ITEMS_DEFAULT, TEXT_ROLES } from './accessibility-items.js'
import type { ComputerScreenshot } from './capture-display.js'
import { isRefusal, SetValueUnsupportedError, VALUE_UNCONFIRMED, WINDOW_INDEX_ERROR } from './computer-errors.js'
import { supportsComputerUse, WINDOWS_UNSUPPORTED } from './computer-gate.js'
import { COMPUTER_TOOLS, type ComputerToolName } from './computer-schemas.js'
import {
  ACCESSIBILITY_HELP,
  DISABLED_REFUSAL,
  formatApps,
  formatSnapshot,
  labelOf,
  READ_RESULT_SIZE_ERROR,
  SCREEN_HELP,
} from './computer-texts.js'
import { type ComputerDriver, type FrontApp, isWindowIndex, SCROLL_DIRECTIONS } from './mac-driver.js'

/** Lets the app redraw before its window is read again. */
const SETTLE_MS = 300
const MAX_TEXT = 4_000
const MAX_READ_RESULT_BYTES = 8 * 1024 * 1024
/** Web views and custom editors show up with these roles. */
const PASSIVE_ROLES = new Set(['AXStaticText', 'AXCell', 'AXRow', 'AXGroup', 'AXWebArea'])

type Serialize = (body: () => Promise<ToolResult>) => Promise<ToolResult>
/** `check` throws once the call has been cancelled. It is called right before each action. */
type Steps = (values: Record<string, unknown>, check: () => void) => Promise<ToolResult>

interface Options {
  driver: ComputerDriver
  /** Another app has become frontmost since the last check. */
  onFocusChange?(front: FrontApp): void
  isEnabled?(): boolean
  serialize?: Serialize
  platform?: NodeJS.Platform
  sleep?(milliseconds: number): Promise<unknown>
}

let lastCall: Promise<unknown> = Promise.resolve()

/** One queue for all tasks: the computer has one mouse and one keyboard. */
export const sharedSerialize: Serialize = (body) => {
  const outcome = lastCall.then(body)
  lastCall = outcome.catch(() => {})
  return outcome
}

/** Null for a text that is too large: it is never cut. */
function readTextResult(text: string) {
  const result = textResult(text)
  return Buffer.byteLength(JSON.stringify(result)) > MAX_READ_RESULT_BYTES ? null : result
}

function requireText(value: unknown, message: string) {
  if (typeof value !== 'string' || !value.trim()) throw new McpInputError(message)
  return value.trim()
}

const wholeOr = (value: unknown, fallback: number) => (Number.isInteger(value) ? Number(value) : fallback)
const isCoordinate = (value: unknown): value is number => Number.isFinite(value)

/** The nine tools with which an agent reads and operates the other apps of a Mac. */
export function buildComputerTools({
  driver,
  onFocusChange,
  isEnabled = () => true,
  serialize = sharedSerialize,
  platform = process.platform,
  sleep = wait,
}: Options): ToolDefinition[] {
  let lastShot: (Omit<ComputerScreenshot, 'pngBase64'> & { front: FrontApp }) | null = null
  let lastFrontmost = ''
  /** The app that this task has read last or brought to the front. Another task, or the user, may have changed it. */
  let knownPid = 0
  /** The window that is read after an action. */
  let selectedWindowIndex = 1

  async function requireAccessibility() {
    const permissions = await driver.permissions()
    if (permissions.accessibility !== 'granted') throw new Error(ACCESSIBILITY_HELP)
    return permissions
  }

  function noteFrontmost(front: FrontApp) {
    if (front.name !== lastFrontmost) {
      if (lastFrontmost) onFocusChange?.(front)
      selectedWindowIndex = 1
      lastFrontmost = front.name
    }
    return front
  }

  const readFrontmost = async () => noteFrontmost(await driver.frontmostApp())

  /** The last step before an action; the driver refuses input that would land in another app than this one. */
  async function guardWrite(check: () => void) {
    const { pid } = await readFrontmost()
    check()
    return { expectPid: pid }
  }

  /** For input that goes to whatever is in front. */
  async function guardFront(check: () => void) {
    const front = await guardWrite(check)
    if (!knownPid || front.expectPid === knownPid) return front
    throw new Error(
      `지금 맨 앞의 앱은 ${lastFrontmost}인데, 이 대화에서 마지막으로 본 앱이 아니에요. computer_focus로 다룰 앱을 띄우거나 computer_snapshot으로 확인한 뒤 다시 하세요.`,
    )
  }

  async function readWindow(options: { maxItems: number; windowIndex: number }) {
    const snapshot = await driver.snapshot(options)
    knownPid = snapshot.pid
    return snapshot
  }

  async function resolveItem(ref: unknown) {
    if (typeof ref !== 'string' || !ref) throw new McpInputError('ref가 필요해요. computer_snapshot의 ref를 주세요.')
    const item = await driver.resolveRef(ref)
    if (item) return item
    throw new McpInputError(`${ref}는 마지막 스냅샷에 없어요. computer_snapshot을 다시 찍고 새 ref를 쓰세요.`)
  }

  /** The action has happened. A failure to read the window must not look like a reason to do it again. */
  async function doneAfterAction(sentence: string, action: '동작' | '입력' = '동작') {
    const withoutSnapshot = (reason: string) =>
      textResult(`${sentence} ${reason} ${action}을 반복하지 말고 computer_snapshot으로 화면을 다시 읽어 주세요.`)
    await sleep(SETTLE_MS)
    try {
      const snapshot = await readWindow({ maxItems: MAX_ITEMS_DEFAULT, windowIndex: selectedWindowIndex })
      noteFrontmost({ name: snapshot.app, pid: snapshot.pid, windowTitle: snapshot.windowTitle })
      const result = readTextResult(`${sentence}\n${NOT_INSTRUCTION}\n${formatSnapshot(snapshot)}`)
      return result ?? withoutSnapshot(READ_RESULT_SIZE_ERROR)
    } catch {
      return withoutSnapshot('스냅샷 갱신에 실패했어요.')
    }
  }

  const steps: Record<ComputerToolName, Steps> = {
    async computer_apps() {
      await requireAccessibility()
      const apps = await driver.listApps()
      const front = apps.find(({ frontmost }) => frontmost)
      if (front) noteFrontmost({ name: front.name, pid: front.pid, windowTitle: front.windows[0] ?? '' })
      return readTextResult(formatApps(apps)) ?? failResult(READ_RESULT_SIZE_ERROR)
    },

    async computer_focus(values) {
      const name = requireText(values.name, 'name이 필요해요.')
      await requireAccessibility()
      const front = noteFrontmost(await driver.focusApp(name))
      selectedWindowIndex = 1
      knownPid = front.pid
      return doneAfterAction(`${front.name}을 전면에 띄웠어요.`)
    },

    async computer_snapshot({ max_items, window_index: windowIndex = 1 }) {
      await requireAccessibility()
      if (!isWindowIndex(windowIndex)) throw new McpInputError(WINDOW_INDEX_ERROR)
      await readFrontmost()
      const snapshot = await readWindow({ maxItems: wholeOr(max_items, MAX_ITEMS_DEFAULT), windowIndex })
      selectedWindowIndex = windowIndex
      return readTextResult(`${NOT_INSTRUCTION}\n${formatSnapshot(snapshot)}`) ?? failResult(READ_RESULT_SIZE_ERROR)
    },

    async computer_click({ ref, double }, check) {
      await requireAccessibility()
      const item = await resolveItem(ref)
      await guardWrite(check)
      const { method } = await driver.click(item.ref, { double: Boolean(double) })
      return doneAfterAction(`${labelOf(item)}을 눌렀어요(${method}).`)
    },

    async computer_type({ ref, text, clear, submit }, check) {
      if (typeof text !== 'string') throw new McpInputError('text가 필요해요.')
      if (text.length > MAX_TEXT) throw new McpInputError(`text는 ${MAX_TEXT}자 이하여야 해요.`)
      await requireAccessibility()
      const item = await resolveItem(ref)
      if (!TEXT_ROLES.has(item.role) && !PASSIVE_ROLES.has(item.role)) {
        return failResult(
          `${labelOf(item)}(${item.role})은 입력칸이 아니에요. 글자는 텍스트 칸 ref 에만 넣을 수 있어요.`,
        )
      }
      // The user may have changed the field since the snapshot, and appending to the old value would undo that.
      if (clear === false) {
        return failResult(
          '기존 내용을 안전하게 보존할 수 없어 이어 쓰기를 지원하지 않아요. 직접 이어 쓰거나 전체 내용을 확인한 뒤 다시 입력해 주세요.',
        )
      }
      // The focus may be on another element, which would take the Enter.
      if (submit) {
        return failResult('입력 뒤 Enter를 안전하게 누를 수 없어 값을 입력하지 않았어요. 직접 입력하고 제출해 주세요.')
      }
      await guardWrite(check)
      try {
        await driver.setValue(item.ref, text)
      } catch (error) {
        if (!(error instanceof SetValueUnsupportedError)) return failResult(VALUE_UNCONFIRMED)
        check()
        return failResult('이 입력란에는 값을 직접 설정할 수 없어요. 내용을 확인한 뒤 직접 입력해 주세요.')
      }
      // The snapshot reads what was just written, even from a field whose app has kept its old value.
      return doneAfterAction(
        `${labelOf(item)}에 ${text ? '입력했어요(value)' : '비웠어요'}. 앱이 받아들였는지는 저장하거나 제출한 결과로 확인해 주세요.`,
        '입력',
      )
    },

    async computer_press(values, check) {
      const key = requireText(values.key, 'key가 필요해요.')
      await requireAccessibility()
      await driver.press(key, await guardFront(check)).catch((error) => {
        throw isRefusal(error, 'key') ? new McpInputError(error.message) : error
      })
      return doneAfterAction(`${key} 키를 눌렀어요.`)
    },

    async computer_scroll(values, check) {
      const direction = SCROLL_DIRECTIONS.find((one) => one === values.direction)
      if (!direction) throw new McpInputError('direction은 up, down, left, right 중 하나예요.')
      await requireAccessibility()
      await driver.scroll(direction, wholeOr(values.amount, 3), await guardFront(check))
      return doneAfterAction('스크롤했어요.')
    },

    async computer_screenshot() {
      const { screen } = await requireAccessibility()
      if (screen !== 'granted') {
        await driver.askForScreenRecording()
        return failResult(SCREEN_HELP)
      }
      const front = await readFrontmost()
      const { pngBase64, ...shot } = await driver.screenshot()
      lastShot = { ...shot, front }
      knownPid = front.pid
      return imageResult(
        `스크린샷 ${shot.width}×${shot.height}px. 전면 앱: ${front.name}. 파일: ${shot.filePath}. 그림 1px = 화면 ${shot.pointsPerPixel}pt. 좌표는 그림 기준으로 computer_click_at 에 주세요.`,
        pngBase64,
      )
    },

    async computer_click_at({ x, y, double }, check) {
      if (!isCoordinate(x) || !isCoordinate(y)) throw new McpInputError('x, y 숫자가 필요해요.')
      if (!lastShot) throw new McpInputError('먼저 computer_screenshot 을 찍어 주세요. 좌표는 그 그림 기준이에요.')
      const { width, height, origin, pointsPerPixel, front: pictured } = lastShot
      if (x < 0 || y < 0 || x > width || y > height) {
        throw new McpInputError(`좌표는 그림 안(0~${width}, 0~${height})이어야 해요.`)
      }
      await requireAccessibility()
      const front = await readFrontmost()
      if (front.pid !== pictured.pid || front.windowTitle !== pictured.windowTitle) {
        lastShot = null
        throw new McpInputError(
          `그림을 찍은 뒤 앱이나 창이 바뀌었어요(지금 ${front.name}). computer_screenshot 을 다시 찍어 주세요.`,
        )
      }
      const point = [Math.round(origin.x + x * pointsPerPixel), Math.round(origin.y + y * pointsPerPixel)] as const
      // Only for its name: a canvas has no element, and is clicked anyway.
      const target = await driver.itemAt(...point).catch(() => null)
      check()
      await driver.clickAt(...point, { double: Boolean(double), expectPid: front.pid })
      return doneAfterAction(`(${x}, ${y})${target?.name ? ` ${labelOf(target)}` : ''}를 눌렀어요.`)
    },
  }

  async function call(name: ComputerToolName, values: Record<string, unknown>, signal: AbortSignal) {
    if (!supportsComputerUse(platform)) return failResult(WINDOWS_UNSUPPORTED)
    if (!isEnabled()) return failResult(DISABLED_REFUSAL)
    function check() {
      if (signal.aborted) throw new Error(ABORTED)
    }
    check()
    return steps[name](values, check)
  }

  const names = Object.keys(COMPUTER_TOOLS) as ComputerToolName[]
  return names.map((name) =>
    defineTool({
      name,
      ...COMPUTER_TOOLS[name],
      run: (values, signal) => serialize(() => call(name, values, signal)),
    }),
  )
}

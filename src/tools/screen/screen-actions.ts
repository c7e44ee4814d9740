import { messageOf } from '../../shared/message-of.js'
import type { ShellWebContents } from '../../shell/shell.js'
import type { KeyName } from '../keys.js'
import { CHOSEN } from '../page-fields.js'
import { expectFilter, leaveField } from '../page-input.js'
import { followLoad, KEPT_BY_PAGE } from '../page-load.js'
import type { ScreenGateHit } from './screen-gate.js'
import { createScreenGuard, type Stop } from './screen-guard.js'
import { createScreenInputs, type Filled } from './screen-inputs.js'
import { UNCLICKABLE_FN } from './screen-page-scripts.js'
import { BATCH_TIMED_OUT, BATCH_TIMEOUT_MS } from './screen-tool-shared.js'
import { createScreenView, type ScreenTarget, type ScreenViewOptions } from './screen-view.js'

const PATH_RE = /^\/(?!\/)[\w/.%?=&+,~:@-]*$/
const LOAD_TIMEOUT_MS = 15_000
/** The user has gone on in the page, or it has moved on by itself. */
const NOT_SUBMITTED = '입력했지만 그사이 화면에 다른 일이 있어서 Enter는 누르지 않았어요. 화면을 다시 확인하세요.'
const IN_USE =
  '그사이 사용자가 이 화면에서 입력하기 시작해서 이동하지 않았어요. 사용자가 입력을 마치면 다시 시도하세요.'

/** `text` is the snapshot after the action. */
export type ScreenActionResult<Done = object> = Stop | (Done & { text: string })

export type BatchOperation = { ref: string } & (
  | { type: 'type'; text: string; clear: boolean }
  | { type: 'select'; value: string }
)

interface Clicked {
  name: string
  /** All that is chosen now, in a list of several choices. */
  chosen?: string
}

interface ScreenBatchStep extends Partial<Filled> {
  index: number
  ref: string
  type: string
}

export interface ScreenBatchResult {
  completed: ScreenBatchStep[]
  /** Without an index when only the final snapshot failed. */
  failure?: { index?: number; error: string }
  text?: string
}

export const isStop = (outcome: object): outcome is Stop => 'refused' in outcome || 'gated' in outcome

async function load(view: ShellWebContents, url: string) {
  const end = await followLoad(view, () => view.loadURL(url), {
    signal: AbortSignal.timeout(LOAD_TIMEOUT_MS),
  })
  if (end === 'stayed') throw new Error(KEPT_BY_PAGE)
  if (end === 'stopped') throw new Error('페이지가 15초 안에 뜨지 않았어요.')
  if (end === 'no-page') throw new Error('이동 실패: 페이지가 아닌 주소예요.')
  if (end !== 'arrived') throw new Error(`이동 실패: ${end.failure}`)
}

/** Operates the web app for the agent. Every input is checked by the guard first, and returns a new snapshot. */
export function createScreenActions(
  options: ScreenViewOptions & { wrenfieldOrigin: string; onGate(hit: ScreenGateHit): void },
) {
  const { view, page, wrenfieldOrigin, onGate } = options
  const { withRef, settle, settleAndSnapshot, currentBinding, snapshotBinding, lastShot, ...looking } =
    createScreenView(options)
  const guard = createScreenGuard(page, wrenfieldOrigin, onGate)
  const inputs = createScreenInputs(page, guard)

  async function prepare() {
    await page.ensureDomains()
    await page.keepFocus()
    await page.clearHighlight()
  }

  async function onTarget<Outcome>(ref: string, step: (target: ScreenTarget) => Promise<Outcome>) {
    await prepare()
    return withRef(ref, step)
  }

  async function finish<Done extends object>(outcome: Stop | Done): Promise<ScreenActionResult<Done>> {
    return isStop(outcome) ? outcome : { ...outcome, text: await settleAndSnapshot() }
  }

  async function clickTarget({ node, name, role }: ScreenTarget, double: boolean): Promise<Stop | Clicked> {
    const [stop, refused] = await Promise.all([guard.gateCheck(node), page.callOnNode<string>(node, UNCLICKABLE_FN)])
    if (stop || refused) return stop ?? { refused }
    const prevented = await guard.click(node, double ? 2 : 1)
    if (prevented || role !== 'option') return prevented ?? { name }
    expectFilter(page)
    // The click may have removed the list, or left the page.
    return { name, chosen: await page.callOnNode<string>(node, CHOSEN).catch(() => undefined) }
  }

  /** Fills fields of the latest snapshot, and stops at the first problem. Completed steps are not undone. */
  async function batch(operations: BatchOperation[]): Promise<ScreenBatchResult> {
    const expected = snapshotBinding()
    const deadline = Date.now() + BATCH_TIMEOUT_MS
    const result: ScreenBatchResult = { completed: [] }
    let mayRest = true

    async function assertBatchBinding() {
      if (!expected) throw new Error('먼저 screen_snapshot을 부르세요. 배치는 그 스냅샷의 ref만 써요.')
      const { url, documentId } = await currentBinding()
      if (url !== expected.url || documentId !== expected.documentId) {
        throw new Error('첫 screen_snapshot 뒤 문서가 바뀌었어요. screen_snapshot을 다시 부르세요.')
      }
    }
    async function mayChange() {
      await assertBatchBinding()
      if (Date.now() >= deadline) throw new Error(BATCH_TIMED_OUT)
    }

    for (const [index, operation] of operations.entries()) {
      const { ref, type } = operation
      try {
        await mayChange()
        const outcome = await onTarget(ref, (target) =>
          operation.type === 'type'
            ? inputs.type(target, operation.text, operation.clear, mayChange)
            : inputs.select(target, operation.value, mayChange),
        )
        if ('gated' in outcome) throw new Error(`사람이 눌러야 하는 대상이에요: ${outcome.gated.name || ref}`)
        if ('refused' in outcome) throw new Error(outcome.refused)
        result.completed.push({ index, ref, type, ...outcome, name: outcome.name || undefined })
        // Many forms draw their other fields anew for a choice: a text would be lost. Some pages never rest: one wait must do.
        const isTextNext = type === 'select' && operations[index + 1]?.type === 'type'
        if (isTextNext && mayRest) mayRest = await settle()
        await assertBatchBinding()
      } catch (error) {
        result.failure = { index, error: messageOf(error) }
        break
      }
    }
    try {
      result.text = await settleAndSnapshot()
    } catch (error) {
      result.failure ??= { error: messageOf(error) }
    }
    return result
  }

  return {
    ...looking,
    batch,

    async click(ref: string, { double = false } = {}) {
      return finish<Clicked>(await onTarget(ref, (target) => clickTarget(target, double)))
    },

    async type(ref: string, text: string, { clear = true, submit = false } = {}) {
      const outcome = await onTarget(ref, (target) => inputs.type(target, text, clear))
      if (!submit || isStop(outcome)) return finish<Filled>(outcome)
      // It may choose from a list that follows the text.
      await settle()
      if (!page.field) return { refused: NOT_SUBMITTED }
      return finish<Filled>((await guard.press('Enter')) ?? outcome)
    },

    async select(ref: string, value: string) {
      const documentNumber = page.documentNumber()
      const chosen = await finish<Filled>(await onTarget(ref, (target) => inputs.select(target, value)))
      // A page that loads anew has carried out the choice, whatever its list held last.
      return isStop(chosen) || page.documentNumber() === documentNumber ? chosen : { ...chosen, isReset: false }
    },

    async press(key: KeyName) {
      await prepare()
      return finish((await guard.press(key)) ?? {})
    },

    /** In pixels of this turn's latest screenshot. */
    async clickAt(x: number, y: number) {
      const shot = lastShot()
      if (!shot) throw new Error('먼저 screen_screenshot을 찍으세요. 좌표는 그 그림 기준이에요.')
      await prepare()
      return finish((await guard.click({ x: x * shot.cssPerPixel, y: y * shot.cssPerPixel })) ?? {})
    },

    /** Scrolls an element into view, or scrolls with the mouse wheel at the viewport's centre. */
    async scroll(to: { ref: string } | { deltaY: number }) {
      if ('ref' in to) {
        await onTarget(to.ref, ({ node }) => page.send('DOM.scrollIntoViewIfNeeded', { backendNodeId: node }))
      } else {
        await prepare()
        const [x, y] = await page.evaluate<[number, number]>('[innerWidth / 2, innerHeight / 2]')
        await page.send('Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX: 0, deltaY: to.deltaY })
      }
      return finish({})
    },

    async navigate(path: string) {
      if (!PATH_RE.test(path)) throw new Error('같은 오리진의 경로만 이동할 수 있어요. 예: /crm/campaigns')
      const keys = page.personKeys()
      await page.clearHighlight()
      await leaveField(page)
      if (page.saved) await page.saved.then(() => settle())
      if (page.personKeys() !== keys) return { refused: IN_USE }
      await page.whileLoading(() => load(view, new URL(path, wrenfieldOrigin).href))
      return finish({})
    },
  }
}

export type ScreenActions = ReturnType<typeof createScreenActions>

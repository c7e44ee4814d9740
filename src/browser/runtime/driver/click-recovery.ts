/*
 * Retries a click that the ordinary mouse click could not complete. An ordered list of other ways
 * to click is built first, each with an optional preparation and a delivery, and they run one
 * after another until one delivers. Refused attempts are collected in a trace. An error after
 * which the click may already have taken effect ends the loop, so that the page does not get a
 * second one. The trace leaves with the result, or on the native error once the list is used up.
 */
import { type BrowserError, errorCode, isBrowserError } from '../browser-error.js'
import type { ActResult, RecoveryStep } from '../tab-driver.js'
import type { PageCommand } from './command.js'
import {
  clickElement,
  type PageElement,
  requireActionable,
  resolveElement,
  topPoint,
  waitForActionable,
} from './elements.js'
import { clickPoint, domClick, pressKey } from './input.js'
import { CHECKED, type CheckState, FOCUSED, KEYBOARDABLE } from './page-functions.js'
import { endsCommand, hasCode, refusal, unlessEnded } from './refusals.js'
import { isReaction, report, reportReaction } from './results.js'

interface RecoveryAttempt {
  step: string
  inputMode: ActResult['inputMode']
  /** Prepares the element. Whatever the page does meanwhile, the element has not been clicked. */
  prepare?(): Promise<unknown>
  deliver(): Promise<Omit<RecoveryStep, 'step' | 'ok'> | undefined>
}

function recoveryAttempts(command: PageCommand, ref: string, element: PageElement): RecoveryAttempt[] {
  return [
    { step: 'dom', inputMode: 'dom', deliver: async () => ({ target: await domClick(command, element) }) },
    {
      step: 'escape',
      inputMode: 'cdp',
      async prepare() {
        await pressKey(command, 'Escape', element.sessionId)
        await command.sleep(120)
        // The hit test is repeated for up to 1,200 ms, so a cover that fades out slowly still
        // passes. If it stays, this throws before the click and the loop goes on to the next
        // attempt.
        await waitForActionable(command, element, { hit: true })
      },
      async deliver() {
        await clickElement(command, element, await requireActionable(command, element))
        return undefined
      },
    },
    {
      step: 'dom-retry',
      inputMode: 'dom',
      prepare: () => command.sleep(150).then(command.check),
      async deliver() {
        // The page may have replaced the element meanwhile, so the ref is looked up again. If that
        // fails without ending the command, the old object is used.
        const again = await resolveElement(command, ref).catch(unlessEnded)
        return { target: await domClick(command, again ?? element) }
      },
    },
    {
      step: 'coordinate',
      inputMode: 'cdp',
      async deliver() {
        const centre = await requireActionable(command, element, { hit: true })
        const point = await clickPoint(command, await topPoint(command, element, centre))
        // The local pair is the centre within the element's own frame, whereas the click needs
        // main viewport coordinates. Inside an iframe the two differ.
        return { localX: centre.x, localY: centre.y, ...point }
      },
    },
    {
      step: 'keyboard',
      inputMode: 'keyboard',
      async prepare() {
        const isReady = await requireActionable(command, element).catch(unlessEnded)
        if (!isReady || !(await command.call(element, KEYBOARDABLE))) throw refusal('element_unavailable')
        await command.send('DOM.focus', { objectId: element.objectId }, element.sessionId)
        // Enter goes to whatever has the focus, so an element that did not take it must stop the
        // attempt before the key press.
        if (!(await command.call(element, FOCUSED))) throw refusal('element_unavailable')
      },
      deliver: () => pressKey(command, 'Enter', element.sessionId).then(() => undefined),
    },
  ]
}

/** Retries a click whose element is covered, hidden or mere text. The result, or the error, lists every attempt. */
export async function recoverClick(command: PageCommand, ref: string, element: PageElement, native: BrowserError) {
  const trace: RecoveryStep[] = [{ step: 'native', ok: false, code: native.code }]
  const readChecked = () => command.call<CheckState>(element, CHECKED).catch(() => undefined)
  const before = await readChecked()

  for (const { step, inputMode, prepare, deliver } of recoveryAttempts(command, ref, element)) {
    // It closes what covers the element. Nothing else may close: a dialog would take along what was typed in it.
    if (step === 'escape' && native.code !== 'element_obscured') {
      trace.push({ step, ok: false })
      continue
    }
    // Tells an error of the preparation, before this attempt's click, from one of the delivery,
    // when the click may have arrived. Only the latter can count as the page's reaction.
    let isPrepared = false
    let delivered: Awaited<ReturnType<RecoveryAttempt['deliver']>>
    try {
      await prepare?.()
      isPrepared = true
      delivered = await deliver()
    } catch (error) {
      if (isPrepared && isReaction(command, error)) return reportReaction(command, error, step, { inputMode }, trace)
      if (endsCommand(error) || hasCode(error, 'document_changed')) throw error
      // The protocol failed during the click: another attempt could click a second time.
      if (isPrepared && command.isDispatched && !isBrowserError(error)) throw error
      const code = errorCode(error)
      trace.push({ step, ok: false, ...(code && { code }) })
      continue
    }
    // An unchanged or unreadable checkbox gives `unverified` here, not an error as after a direct
    // click.
    const after = before?.checkable ? await command.sleep(50).then(readChecked) : undefined
    const { localX: _x, localY: _y, ...shown } = delivered ?? {}
    return report(command, {
      inputMode,
      ...shown,
      verification: after && after.checked !== before?.checked ? 'verified' : 'unverified',
      recovery: [...trace, { step, ok: true, ...delivered }],
    })
  }
  // The first error is thrown, not that of the last attempt. For `element_not_visible` with every
  // attempt refused, the trace holds six entries: native, dom, the skipped escape, dom-retry,
  // coordinate and keyboard.
  throw Object.assign(native, { recovery: trace })
}

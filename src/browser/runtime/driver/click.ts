/*
 * Clicks by ref, by viewport point or by visible text, and turns the outcome into a result for the
 * agent. A click by ref resolves the element, waits until it is usable, clicks it and then checks
 * what can be checked: the chosen option or the checkbox state. If the element is covered, hidden
 * or unavailable, the recovery attempts take over; other errors go to `reportReaction`. The other
 * two ways have no such check and report their clicks as unverified.
 */
import { CHOSEN } from '../../../tools/page-fields.js'
import { expectFilter, type Point } from '../../../tools/page-input.js'
import { isBrowserError } from '../browser-error.js'
import type { ActArguments, ActResult } from '../tab-driver.js'
import { recoverClick } from './click-recovery.js'
import type { PageCommand, Remote } from './command.js'
import { clickElement, type PageElement, resolveElement, scrollIntoView, waitForActionable } from './elements.js'
import { MAIN_SESSION } from './frame.js'
import { frameTarget } from './frames.js'
import { clickPoint, domClick, keepRendering } from './input.js'
import { CHECKED, type CheckState, FIND_BY_TEXT, invocation } from './page-functions.js'
import { hasCode, refusal, uncertain, unlessEnded } from './refusals.js'
import { report, reportReaction } from './results.js'

/** Some sites change a checkbox only after their server has responded. */
const CHECK_READS = 6
/**
 * With six reads, each after its own pause, a checkbox gets at least 300 ms to change.
 */
const CHECK_PAUSE_MS = 50

/** Some lists hold each option twice: for screen readers, without a size, and as a text. */
const OPTION_COPY =
  '화면에 보이지 않는 항목이에요. 목록을 열고, 새 snapshot에서 이 항목 뒤에 나오는 같은 이름의 StaticText를 누르세요.'

const NOT_IN_MAIN =
  '주 문서에서 그 글로 버튼이나 링크 하나를 정하지 못했어요. iframe 안의 요소도 snapshot의 ref로 누르세요.'

/**
 * Returns at the first read that shows a change, or an element that is no longer checkable. Every
 * failure is thrown as uncertain or as the browser error it already was, and `click` does not send
 * a lost connection to the element into recovery.
 */
async function verifyChecked(command: PageCommand, element: Remote, before: CheckState) {
  for (let read = 0; read < CHECK_READS; read++) {
    await command.sleep(CHECK_PAUSE_MS)
    const now = await command.call<CheckState>(element, CHECKED).catch((error: unknown) => {
      throw isBrowserError(error) ? error : uncertain('document_changed')
    })
    // The click was delivered, so repeating it is not safe.
    if (!now.connected) throw uncertain('stale_ref')
    if (!now.checkable || now.checked !== before.checked) return
  }
  throw uncertain('action_unverified')
}

/** The browser looks for a cross-site iframe where it was last drawn, and a hidden page is drawn seldom. */
export const isOutOfReach = (command: PageCommand, { sessionId }: PageElement) =>
  command.page.rendersHidden && sessionId !== MAIN_SESSION

export async function click(command: PageCommand, ref: string): Promise<ActResult> {
  const [element] = await Promise.all([resolveElement(command, ref), keepRendering(command)])
  // Kept from before the click, because the page may have another field by the time an error is
  // examined.
  const { field } = command.page
  let fields: ActResult = { inputMode: 'cdp' }
  try {
    await scrollIntoView(command, element)
    // Such an element is clicked through the DOM, so whether something covers it is not tested.
    const byEvents = isOutOfReach(command, element)
    const centre = await waitForActionable(command, element, { hit: !byEvents })
    // Must be read before the click: `verifyChecked` compares against this state, and a later read
    // could already contain the change.
    const before = await command.call<CheckState>(element, CHECKED)
    if (byEvents) {
      fields = { inputMode: 'dom', verification: 'unverified' }
      await domClick(command, element)
    } else await clickElement(command, element, centre)
    // The option's value is extra information. If it cannot be read, the click still counts and
    // the value is undefined, unless the command itself has ended.
    if (element.item.role === 'option') {
      expectFilter(command.page)
      fields = { ...fields, value: await command.call<string>(element, CHOSEN).catch(unlessEnded) }
    }
    if (before.checkable) await verifyChecked(command, element, before)
  } catch (error) {
    // Must come before the recovery below, which would otherwise take the same code and try other
    // clicks on the hidden copy.
    if (element.item.role === 'option' && hasCode(error, 'element_not_visible')) {
      throw refusal('element_not_visible', OPTION_COPY)
    }
    // `element_obscured` can also come from `clickElement` after the press, when the release was
    // moved outside the page. The mouse click was then not completed, so another attempt may
    // follow.
    if (isBrowserError(error) && hasCode(error, 'element_obscured', 'element_unavailable', 'element_not_visible')) {
      return recoverClick(command, ref, element, error)
    }
    // The page asks something because a field was left: the press went no further than that.
    const hasOnlyLeft = hasCode(error, 'dialog_open') && field?.isLeft === false && command.page.field === field
    // The strict comparison with false also excludes a page that had no field at the start. The
    // spread comes last, so it replaces any verification set earlier.
    return reportReaction(command, error, 'native', { ...fields, ...(hasOnlyLeft && { verification: 'unverified' }) })
  }
  return report(command, fields)
}

/**
 * The error handler is the second argument of `then`, so it sees only failures of the click, not
 * those of `report`.
 */
export const clickAt = (command: PageCommand, point: Point) =>
  clickPoint(command, point).then(
    (clicked) => report(command, { inputMode: 'cdp', ...clicked, verification: 'unverified' }),
    (error: unknown) => reportReaction(command, error, 'clickAt', { inputMode: 'cdp' }),
  )

export async function clickText(
  command: PageCommand,
  { text, exact = false, selector = '', nth, frame }: Extract<ActArguments, { action: 'clickText' }>,
) {
  if (!text.trim()) throw refusal('invalid_arguments')
  const where = await frameTarget(command, frame)
  const found = await command.evalObject(invocation(FIND_BY_TEXT, text, exact, selector, nth), where)
  // The special message speaks of the main document, so a search in a named frame keeps the
  // standard one.
  if (!found) throw refusal('selector_not_found', frame ? undefined : NOT_IN_MAIN)
  return domClick(command, found).then(
    (target) =>
      report(command, {
        inputMode: 'dom',
        target,
        verification: 'unverified',
        recovery: [{ step: 'clickText', ok: true, target }],
      }),
    (error: unknown) => reportReaction(command, error, 'clickText', { inputMode: 'dom' }),
  )
}

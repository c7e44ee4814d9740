/*
 * Carries out a single page action and turns what the page did into a result or an error. `act`
 * checks the state of the page, clears what an earlier action left recorded and passes the
 * arguments to `perform`, which picks a handler here or in a neighboring module. Handlers that
 * work on a ref get their element ready first, and those that change the page announce it before
 * sending. Errors pass through two layers: some handlers report a reaction of the page themselves,
 * and `act` judges the rest by whether anything had been dispatched.
 */
import {
  type Chosen,
  FIELD_KIND,
  type FieldKind,
  fillField,
  REFOCUS,
  SELECT,
  type UsedField,
} from '../../../tools/page-fields.js'
import type { ActArguments, ActResult } from '../tab-driver.js'
import { click, clickAt, clickText, isOutOfReach } from './click.js'
import type { PageCommand } from './command.js'
import { clickElement, resolveElement, scrollIntoView, waitForActionable } from './elements.js'
import { evaluate, waitFor } from './evaluate.js'
import { MAIN_SESSION } from './frame.js'
import { keepRendering, pressKey } from './input.js'
import { history } from './navigation.js'
import { FOCUS_KIND, FOCUSED, invocation, SCROLL } from './page-functions.js'
import { hasCode, refusal, uncertain, unlessEnded } from './refusals.js'
import { report, reportReaction } from './results.js'
import { upload } from './upload.js'

/** These expect the document to change, or wait for it to. Every other action stops when it does. */
export const crossesDocuments = ({ action }: ActArguments) => ['back', 'forward', 'reload', 'waitFor'].includes(action)

/** The first four work on any page, also on one that has crashed or shows a dialog. A click sees to it itself. */
const RENDERS_NOTHING = ['back', 'forward', 'reload', 'dialog', 'click']
const NO_SELECT = 'select 요소가 아니에요. click으로 열어 항목을 누르세요.'
/** A script has made a list of its own in front, which would not follow. */
const HIDDEN_SELECT = '가려진 select예요. 화면에 보이는 목록을 click으로 열어 항목을 누르세요.'
/**
 * Replaces the plain read-only refusal for a combobox, which may unlock once it is clicked.
 */
const OPENS_FIRST = '아직 잠긴 칸이에요. 먼저 click으로 눌러 목록을 열어 보세요.'

/**
 * Resolves, scrolls and only then waits, so the state describes the element where it will be used.
 * That state is returned too, because `fill` needs to know whether the element is obscured. Only
 * `fill` asks for an editable element.
 */
async function readyElement(command: PageCommand, ref: string, editable = false) {
  const element = await resolveElement(command, ref)
  await scrollIntoView(command, element)
  const state = await waitForActionable(command, element, { editable }).catch((error: unknown) => {
    const isList = element.item.role === 'combobox' && hasCode(error, 'element_readonly')
    throw isList ? refusal('element_readonly', OPENS_FIRST) : error
  })
  return { ...element, state }
}

/** Presses a field and fills it in. What the page does in response, such as moving on, is no failure. */
async function fill(command: PageCommand, ref: string, text: string): Promise<ActResult> {
  const element = await readyElement(command, ref, true)
  const kind = await command.call<FieldKind>(element, FIELD_KIND)
  // Refused before the click and the typing, so a field of the wrong kind is not pressed.
  if (kind.takes !== 'text' && kind.takes !== 'value') throw refusal('element_unavailable')
  const isReachable = !element.state.obscured && !isOutOfReach(command, element)
  // Many pages save a new record once its first field is left, and give it an address while the next one is filled in.
  command.outliveAddress()
  // Copied before the click, so that a new document state caused by the click itself is noticed in
  // `send` as well.
  const { generation } = command.page
  // A field that already has focus, is formatted or takes a value directly is not clicked. One
  // that is obscured or out of reach is not clicked either, but is still filled in.
  const isPressed = kind.takes === 'text' && !kind.hasFocus && !kind.isFormatted
  if (isPressed && isReachable) await clickElement(command, element, element.state)
  const field = {
    page: command.page,
    call: <Value>(declaration: string, ...values: unknown[]) => command.call<Value>(element, declaration, ...values),
    // The page is asked about focus only if the generation has moved, say from 4 to 5; otherwise
    // each send would cost an extra round trip.
    async send(method, params) {
      // With the new address, the page may have drawn the field anew, or entered another one.
      const hasFocus = command.page.generation === generation || (await command.call<boolean>(element, FOCUSED))
      // Uncertain rather than refused, since part of the text may already have been entered.
      if (!hasFocus) throw uncertain('document_changed')
      return command.send(method, params, element.sessionId)
    },
    node: { backendNodeId: element.item.backendNodeId, sessionId: element.sessionId },
    willChange: command.willChange,
  } satisfies UsedField
  try {
    const { value, isChanged } = await fillField(field, kind, text)
    return { value, ...(isChanged && { verification: 'unverified' }) }
  } catch (error) {
    return reportReaction(command, error, 'fill', { verification: 'unverified' })
  }
}

async function select(command: PageCommand, ref: string, wanted: string): Promise<ActResult> {
  try {
    const element = await readyElement(command, ref)
    // Announced only once the element is ready, so a failure while waiting for it comes before any
    // change.
    command.willChange()
    const { value, isReset } = await command.call<Chosen>(element, SELECT, wanted, NO_SELECT)
    return { value, ...(isReset && { verification: 'unverified' }) }
  } catch (error) {
    // The preparation is inside the `try` for this case: a hidden select gets advice on what to
    // click instead.
    if (hasCode(error, 'element_not_visible')) throw refusal('element_not_visible', HIDDEN_SELECT)
    return reportReaction(command, error, 'select', {})
  }
}

/**
 * For input that goes to whatever has focus. Focus inside a frame or on a file input is refused;
 * any other kind passes.
 */
async function requirePageFocus(command: PageCommand) {
  const kind = await command.read<string>(FOCUS_KIND)
  if (kind === 'frame') throw refusal('frame_unsupported')
  if (kind === 'file') throw refusal('file_unsupported')
}

/**
 * Gives focus back to the field recorded as left, so that a key without a ref reaches it. If the
 * field can no longer be resolved, nothing is focused and the key is still sent.
 */
async function refocus(command: PageCommand) {
  const { field } = command.page
  if (!field?.isLeft) return
  const element = await command.resolve(field.backendNodeId, field.sessionId ?? MAIN_SESSION).catch(unlessEnded)
  if (element) await command.call(element, REFOCUS)
}

async function press(command: PageCommand, key: string, ref?: string) {
  const element = ref ? await readyElement(command, ref) : undefined
  // Generation and address are read before focusing, as both the focus and the key can change
  // them.
  const { generation } = command.page
  const { url } = command.page.info()
  if (element) await command.send('DOM.focus', { objectId: element.objectId }, element.sessionId)
  else {
    // This comes before the focus check, which must judge the element that will receive the key.
    await refocus(command)
    await requirePageFocus(command)
  }
  try {
    await pressKey(command, key, element?.sessionId)
  } catch (error) {
    return reportReaction(command, error, 'press', { inputMode: 'keyboard' })
  }
  const result = await report(command)
  // Any one sign is enough. If Enter moves the page from `/a` to `/b`, the addresses differ; if it
  // loads `/a` again, the generation or a navigation under way can show it.
  const isSame = command.page.generation === generation && result.url === url && !command.page.isNavigatingAway()
  return isSame ? result : { ...result, documentChanged: true as const }
}

async function answerDialog(command: PageCommand, accept: boolean, promptText?: string) {
  const { page } = command
  command.willChange()
  // An empty `promptText` is passed on as an answer; only an undefined one is left out.
  await page.answerDialog({ accept, ...(promptText !== undefined && { promptText }) })
  // The page goes on, and may ask again.
  return report(command)
}

async function perform(command: PageCommand, args: ActArguments): Promise<ActResult> {
  switch (args.action) {
    case 'back':
    case 'forward':
    case 'reload':
      return history(command, args.action)
    case 'click':
      return click(command, args.ref)
    case 'clickAt':
      return clickAt(command, args)
    case 'clickText':
      return clickText(command, args)
    case 'fill':
      return fill(command, args.ref, args.text)
    case 'select':
      return select(command, args.ref, args.value)
    case 'upload':
      return upload(command, args.ref, args.files)
    case 'press':
      return press(command, args.key, args.ref)
    case 'scroll':
      // Scrolling is refused while a frame or a file input has focus, just like a key without a
      // ref.
      await requirePageFocus(command)
      command.willChange()
      await command.read(invocation(SCROLL, args.deltaY))
      return report(command)
    case 'dialog':
      return answerDialog(command, args.accept, args.promptText)
    case 'evaluate':
      return evaluate(command, args.code, args.frame)
    case 'waitFor':
      return waitFor(command, args)
  }
}

/** Carries out one action of `browser_act`. */
export async function act(command: PageCommand, args: ActArguments) {
  command.check()
  // The canceled prompt has to be taken before `resetStarted` below, so that the refusal can quote
  // its question.
  if (args.action === 'dialog' && !command.page.info().dialog) {
    const { canceledPrompt: asked } = command.page.takeStarted()
    throw refusal('dialog_missing', asked && `"${asked}" 질문은 취소로 닫혔어요. snapshot으로 결과를 확인하세요.`)
  }
  command.page.resetStarted()
  if (!['fill', 'select'].includes(args.action)) await command.page.filtered
  try {
    if (!RENDERS_NOTHING.includes(args.action)) await keepRendering(command)
    // The `await` is needed: without it, a rejected action would bypass the `catch`.
    return await perform(command, args)
  } catch (error) {
    // Nothing has reached the page yet, so the error stands as it is.
    if (!command.isDispatched) throw error
    // A key that opens a dialog has worked, so it is reported as a result. For `upload`, `click`
    // and `fill` the error is passed on.
    if (hasCode(error, 'dialog_open') && !['upload', 'click', 'fill'].includes(args.action)) return report(command)
    // What was sent may have taken effect before the page stopped responding.
    const code = ['tab_closed', 'tab_crashed'].find((code) => hasCode(error, code))
    // A tab that crashes after the dispatch thus ends as "unknown" rather than "failed", and the
    // change is not taken for undone.
    throw code ? uncertain(code) : error
  }
}

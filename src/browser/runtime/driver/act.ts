import { LIST_FILTER_MS } from '../../../tools/next-task.js'
import type { ActArguments, ActResult } from '../tab-driver.js'
import { click, clickAt, clickText } from './click.js'
import type { PageCommand, Remote } from './command.js'
import { type ActionContext, actionState, resolveElement, scrollIntoView, waitForActionable } from './elements.js'
import { evaluate, waitFor } from './evaluate.js'
import { keepRendering, pressKey } from './input.js'
import { history } from './navigation.js'
import { FILL, FOCUS_KIND, invocation, KEPT, SCROLL, SELECT } from './page-functions.js'
import { hasCode, refusal, uncertain } from './refusals.js'
import { report, reportReaction } from './results.js'
import { upload } from './upload.js'

/** These expect the document to change, or wait for it to. Every other action stops when it does. */
export const crossesDocuments = ({ action }: ActArguments) => ['back', 'forward', 'reload', 'waitFor'].includes(action)

/** The first four work on any page, also on one that has crashed or shows a dialog. A click sees to it itself. */
const RENDERS_NOTHING = ['back', 'forward', 'reload', 'dialog', 'click']
/** A script has made a list of its own in front, which would not follow. */
const HIDDEN_SELECT = '가려진 select예요. 화면에 보이는 목록을 click으로 열어 항목을 누르세요.'
const OPENS_FIRST = '아직 잠긴 칸이에요. 먼저 click으로 눌러 목록을 열어 보세요.'

async function readyElement(action: ActionContext, ref: string, editable = false) {
  const element = await resolveElement(action, ref)
  if ((await actionState(action.command, element)).file) throw refusal('file_unsupported')
  await scrollIntoView(action.command, element)
  await waitForActionable(action, element, { editable }).catch((error: unknown) => {
    const isList = element.item.role === 'combobox' && hasCode(error, 'element_readonly')
    throw isList ? refusal('element_readonly', OPENS_FIRST) : error
  })
  return element
}

/** Pages correct a value right after they have been told of it, or move on to another document. */
const reportKept = (command: PageCommand, element: Remote, step: string, value: string) =>
  command.call<ActResult>(element, KEPT, value).catch((error: unknown) => reportReaction(command, error, step, {}))

async function fill(action: ActionContext, ref: string, text: string): Promise<ActResult> {
  const { command } = action
  const element = await readyElement(action, ref, true)
  command.willChange()
  const { isEditor } = await command.call<{ isEditor?: true }>(element, FILL, text)
  if (isEditor && text) await command.send('Input.insertText', { text }, element.sessionId)
  else if (isEditor) await pressKey(command, 'Backspace', element.sessionId)
  if (element.item.role === 'combobox') await command.sleep(LIST_FILTER_MS)
  return reportKept(command, element, 'fill', text)
}

async function select(action: ActionContext, ref: string, value: string): Promise<ActResult> {
  try {
    const element = await readyElement(action, ref)
    action.command.willChange()
    await action.command.call(element, SELECT, value)
    return await reportKept(action.command, element, 'select', value)
  } catch (error) {
    throw hasCode(error, 'element_not_visible') ? refusal('element_not_visible', HIDDEN_SELECT) : error
  }
}

async function requirePageFocus(command: PageCommand) {
  const kind = await command.read<string>(FOCUS_KIND)
  if (kind === 'frame') throw refusal('frame_unsupported')
  if (kind === 'file') throw refusal('file_unsupported')
}

async function pressOn(action: ActionContext, ref: string, key: string) {
  const { command } = action
  const { objectId, sessionId } = await readyElement(action, ref)
  const { generation } = command.page
  const { url } = command.page.info()
  await command.send('DOM.focus', { objectId }, sessionId)
  try {
    await pressKey(command, key, sessionId)
  } catch (error) {
    return reportReaction(command, error, 'press', { inputMode: 'keyboard' })
  }
  const result = await report(command)
  const isSame = command.page.generation === generation && result.url === url && !command.page.isNavigatingAway()
  return isSame ? result : { ...result, documentChanged: true as const }
}

async function answerDialog(command: PageCommand, accept: boolean, promptText?: string) {
  const { page } = command
  if (!page.info().dialog) throw refusal('dialog_missing')
  command.willChange()
  await page.answerDialog({ accept, ...(promptText !== undefined && { promptText }) })
  return page.info()
}

async function perform(action: ActionContext, args: ActArguments): Promise<ActResult> {
  const { command } = action
  switch (args.action) {
    case 'back':
    case 'forward':
    case 'reload':
      return history(command, args.action)
    case 'click':
      return click(action, args.ref)
    case 'clickAt':
      return clickAt(command, args)
    case 'clickText':
      return clickText(command, args)
    case 'fill':
      return fill(action, args.ref, args.text)
    case 'select':
      return select(action, args.ref, args.value)
    case 'upload':
      return upload(action, args.ref, args.files)
    case 'press':
      if (args.ref) return pressOn(action, args.ref, args.key)
      await requirePageFocus(command)
      await pressKey(command, args.key)
      return report(command)
    case 'scroll':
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
export async function act(action: ActionContext, args: ActArguments) {
  const { command } = action
  command.check()
  command.page.resetStarted()
  try {
    if (!RENDERS_NOTHING.includes(args.action)) await keepRendering(command)
    return await perform(action, args)
  } catch (error) {
    if (!command.isDispatched) throw error
    if (hasCode(error, 'dialog_open') && args.action !== 'upload' && args.action !== 'click') return report(command)
    // What was sent may have taken effect before the page stopped responding.
    const code = ['tab_closed', 'tab_crashed'].find((code) => hasCode(error, code))
    throw code ? uncertain(code) : error
  }
}

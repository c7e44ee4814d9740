import type { ActArguments, ActResult } from '../tab-driver.js'
import { click, clickAt, clickText } from './click.js'
import type { PageCommand } from './command.js'
import { type ActionContext, actionState, resolveElement, scrollIntoView, waitForActionable } from './elements.js'
import { evaluate, waitFor } from './evaluate.js'
import { pressKey } from './input.js'
import { history } from './navigation.js'
import { FILL, FOCUS_KIND, SELECT } from './page-functions.js'
import { hasCode, refusal, uncertain } from './refusals.js'
import { report, reportReaction } from './results.js'
import { upload } from './upload.js'

/** These expect the document to change, or wait for it to. Every other action stops when it does. */
export const crossesDocuments = ({ action }: ActArguments) => ['back', 'forward', 'reload', 'waitFor'].includes(action)

async function readyElement(action: ActionContext, ref: string, editable = false) {
  const element = await resolveElement(action, ref)
  if ((await actionState(action.command, element)).file) throw refusal('file_unsupported')
  await scrollIntoView(action.command, element)
  await waitForActionable(action, element, { editable })
  return element
}

async function setValue(action: ActionContext, ref: string, declaration: string, value: string) {
  const element = await readyElement(action, ref, declaration === FILL)
  action.command.willChange()
  return action.command.call<{ value: string }>(element, declaration, value)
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
      return setValue(action, args.ref, FILL, args.text)
    case 'select':
      return setValue(action, args.ref, SELECT, args.value)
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
      // A smooth scroll needs frames, which a hidden page doesn't get.
      await command.read(`scrollBy({ top: ${Number(args.deltaY)}, behavior: 'instant' })`)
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
    return await perform(action, args)
  } catch (error) {
    if (!command.isDispatched) throw error
    if (hasCode(error, 'dialog_open') && args.action !== 'upload' && args.action !== 'click') return report(command)
    // What was sent may have taken effect before the page stopped responding.
    const code = ['tab_closed', 'tab_crashed'].find((code) => hasCode(error, code))
    throw code ? uncertain(code) : error
  }
}

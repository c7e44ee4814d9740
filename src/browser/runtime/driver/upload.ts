import { stat } from 'node:fs/promises'
import { isAbsolute, resolve } from 'node:path'
import type { ActResult } from '../tab-driver.js'
import type { PageCommand, Remote } from './command.js'
import {
  actionState,
  clickElement,
  type PageElement,
  resolveElement,
  scrollIntoView,
  waitForActionable,
} from './elements.js'
import { MAIN_SESSION } from './frame.js'
import { ARM_UPLOAD, CLICKABLE_ANCESTOR, FILE_OVER, READ_UPLOAD } from './page-functions.js'
import { hasCode, refusal, uncertain, unlessEnded } from './refusals.js'

/** How long an upload waits for the file chooser of the button it clicked. */
const CHOOSER_MS = 5_000
const NOT_KEPT = '올린 파일이 입력에 남지 않았어요. 탭에서 결과를 확인해 주세요.'
const NOT_REACHED = '올린 파일이 입력에 남았는지 확인하지 못했어요. 탭에서 결과를 확인해 주세요.'

/** The file input that asks for files. */
interface Chooser {
  backendNodeId?: number
  multiple: boolean
  sessionId: string
  isFallback?: true
}

async function localFiles(paths: string[]) {
  for (const path of paths) {
    const found = isAbsolute(path) ? await stat(path).catch(() => null) : null
    if (!found?.isFile()) throw refusal('invalid_file')
  }
  return paths.map((path) => resolve(path))
}

async function setFiles(command: PageCommand, input: Remote, files: string[]) {
  command.willChange()
  await command.call(input, ARM_UPLOAD)
  try {
    await command.send('DOM.setFileInputFiles', { files, objectId: input.objectId }, input.sessionId)
    const { seen, files: held } = await command.call<{ seen?: number; files: number }>(input, READ_UPLOAD)
    if (seen === files.length || held === files.length) return
  } catch (error) {
    // The dialog may be the page's refusal of the file.
    if (hasCode(error, 'dialog_open')) throw uncertain('dialog_open')
    unlessEnded(error)
  }
  throw uncertain('document_changed', NOT_KEPT)
}

async function fileInputs(command: PageCommand, sessionId: string) {
  const { root } = await command.send('DOM.getDocument', { depth: 0 }, sessionId)
  const query = { nodeId: root.nodeId, selector: 'input[type=file]' }
  const inputs: Chooser[] = []
  for (const nodeId of (await command.send('DOM.querySelectorAll', query, sessionId)).nodeIds) {
    const { backendNodeId, attributes = [] } = (await command.send('DOM.describeNode', { nodeId }, sessionId)).node
    // Names and values alternate.
    const multiple = attributes.some((name, at) => at % 2 === 0 && name === 'multiple')
    inputs.push({ backendNodeId, multiple, sessionId, isFallback: true })
  }
  return inputs
}

/** The only file input of the clicked element's session, else of the whole tab. It never guesses among several. */
async function findFileInput(command: PageCommand, own: string) {
  const inputs: Chooser[] = []
  for (const sessionId of new Set([own, MAIN_SESSION, ...command.page.children.keys()])) {
    inputs.push(...((await fileInputs(command, sessionId).catch(unlessEnded)) ?? []))
    if (sessionId === own && inputs.length > 0) break
  }
  return inputs.length === 1 ? inputs[0] : undefined
}

/** Clicks a control with the mouse and catches the file chooser that it opens. */
async function openChooser(command: PageCommand, element: PageElement) {
  const { page } = command
  const { sessionId } = element
  let stopListening = () => {}
  const opened = new Promise<Chooser>((found) => {
    stopListening = page.on('Page.fileChooserOpened', ({ backendNodeId, mode }, from) => {
      if (from === sessionId) found({ backendNodeId, multiple: mode === 'selectMultiple', sessionId })
    })
  })
  try {
    await command.send('Page.setInterceptFileChooserDialog', { enabled: true }, sessionId)
    await scrollIntoView(command, element)
    const centre = await waitForActionable(command, element, { hit: true })
    await clickElement(command, element, centre)
    const late = command.sleep(CHOOSER_MS).then(() => undefined)
    const chooser =
      (await page.interruptible(Promise.race([opened, late]), command.signal)) ??
      (await findFileInput(command, sessionId))
    if (!chooser) throw uncertain('file_chooser_missing')
    return chooser
  } catch (error) {
    throw command.isDispatched && hasCode(error, 'dialog_open') ? uncertain('dialog_open') : error
  } finally {
    stopListening()
    page.sendWithoutResult('Page.setInterceptFileChooserDialog', { enabled: false }, sessionId)
  }
}

export async function upload(command: PageCommand, ref: string, paths: string[]): Promise<ActResult> {
  const files = await localFiles(paths)
  let element = await resolveElement(command, ref)
  // Where a picture without a name opens the chooser, the agent has only a text to point at.
  if (element.item.role === 'StaticText') {
    const around = await command.callOn(element, CLICKABLE_ANCESTOR, [], {})
    element = { ...element, ...command.hold(around, element.sessionId) }
  }
  await scrollIntoView(command, element)
  const over = command.hold(await command.callOn(element, FILE_OVER, [], {}), element.sessionId)
  if (over) element = { ...element, ...over }
  const state = await actionState(command, element)
  if (state.file && state.disabled) throw refusal('element_disabled')
  const chooser = state.file ? undefined : await openChooser(command, element)
  if (files.length > 1 && !(chooser ?? state).multiple) throw refusal('too_many_files')

  const input = chooser
    ? await command.resolve(chooser.backendNodeId ?? 0, chooser.sessionId).catch(unlessEnded)
    : element
  if (!input) throw uncertain('document_changed', NOT_REACHED)
  await setFiles(command, input, files)
  return { ...command.page.info(), files: files.length, ...(chooser?.isFallback && { fileChooserFallback: true }) }
}

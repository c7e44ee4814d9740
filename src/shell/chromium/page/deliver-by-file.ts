import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { childProcesses } from '../../../base/child-processes.js'
import type { PageTarget } from './page-target.js'

const MAKE_INPUT = `Object.assign(document.createElementNS('http://www.w3.org/1999/xhtml', 'input'), { type: 'file' })`

/** From this length, transfer by file is faster. */
export const LONG_TEXT = 256 * 1024

/**
 * Passes a long text to a page's function through a detached file input. Returns true if it arrived. As an argument of a
 * command it would be converted several times and then compiled as a script, at a few megabytes a second.
 */
export async function deliverByFile(page: PageTarget, contextId: number | undefined, text: string, receiver: string) {
  const folder = childProcesses.makeTemporaryFolder('wfd-message-')
  const file = join(folder.path, 'messages')
  let objectId: string | undefined
  try {
    const [{ result }] = await Promise.all([
      page.call<{ result: { objectId?: string } }>('Runtime.evaluate', { contextId, expression: MAKE_INPUT }),
      writeFile(file, text),
    ])
    objectId = result.objectId
    await page.call('DOM.setFileInputFiles', { objectId, files: [file] })
    const functionDeclaration = `async function () { (${receiver})(await this.files[0].text()); return true }`
    const call = { objectId, functionDeclaration, awaitPromise: true, silent: true }
    return (await page.call<{ result: { value?: unknown } }>('Runtime.callFunctionOn', call)).result.value === true
  } finally {
    if (objectId) page.send('Runtime.releaseObject', { objectId })
    folder.remove()
  }
}

import type { PageConnection } from '../surface.js'
import { logFailure } from './log-failure.js'

export interface ClipboardContent {
  text: string
  html: string
  /** A PNG picture in base64. */
  picture: string
}

const BINDING = '__clipboardChanged'

/** Runs in the clipboard page. */
const SCRIPT = `
  navigator.clipboard.addEventListener('clipboardchange', () => ${BINDING}(''))
  globalThis.readAll = async () => {
    try {
      return await readNow()
    } catch (error) {
      // The clipboard has changed during the read.
      if (error.name === 'InvalidStateError') return readAll()
      throw error
    }
  }
  const readNow = async () => {
    const content = { text: '', html: '', picture: '' }
    const item = (await navigator.clipboard.read())[0]
    for (const type of item?.types ?? []) {
      const blob = await item.getType(type)
      if (type === 'text/plain') content.text = await blob.text()
      if (type === 'text/html') content.html = await blob.text()
      if (type === 'image/png') content.picture = await new Promise((done) => {
        const reader = new FileReader()
        reader.onload = () => done(reader.result.split(',')[1])
        reader.readAsDataURL(blob)
      })
    }
    return content
  }
  globalThis.writeAll = ({ text, html }) => navigator.clipboard.write([new ClipboardItem({
    'text/plain': new Blob([text], { type: 'text/plain' }),
    ...(html && { 'text/html': new Blob([html], { type: 'text/html' }) }),
  })])
`

/**
 * The clipboard that all views share inside their browser, accessed through a hidden page. `onCopy` receives what a
 * view has copied, so that it can be forwarded to the clipboard of the user's system.
 */
export function createAppClipboard(
  openPage: () => Promise<PageConnection>,
  address: string,
  onCopy: (content: ClipboardContent) => void,
) {
  let known = JSON.stringify({ text: '', html: '', picture: '' } satisfies ClipboardContent)
  let stopListening: (() => void) | null = null
  let ready: Promise<PageConnection> | null = null

  const runOn = async <Result>(page: PageConnection, expression: string) => {
    const parameters = { expression, awaitPromise: true, returnByValue: true, userGesture: true }
    const { result, exceptionDetails } = await page.call<{
      result: { value: Result }
      exceptionDetails?: { text: string; exception?: { description?: string } }
    }>('Runtime.evaluate', parameters)
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  async function listen(page: PageConnection) {
    const { targetInfo } = await page.call<{ targetInfo: { browserContextId?: string } }>('Target.getTargetInfo')
    for (const name of ['clipboard-read', 'clipboard-write']) {
      await page.call('Browser.setPermission', {
        permission: { name },
        setting: 'granted',
        origin: new URL(address).origin,
        browserContextId: targetInfo.browserContextId,
      })
    }
    const forward = async () => {
      const content = await runOn<ClipboardContent>(page, 'readAll()')
      const text = JSON.stringify(content)
      if (text === known) return
      known = text
      onCopy(content)
    }
    stopListening = page.on<{ name: string }>('Runtime.bindingCalled', ({ name }) => {
      if (name === BINDING) forward().catch(logFailure)
    })
    await page.call('Runtime.addBinding', { name: BINDING })
    await runOn(page, SCRIPT)
    // Something may have been copied while the page opened.
    forward().catch(logFailure)
    return page
  }
  function open() {
    if (ready) return ready
    ready = openPage().then(listen)
    // The failure reaches the caller, and the next call retries.
    ready.catch(() => {
      ready = null
    })
    return ready
  }
  return {
    /** Called on input, since a copy may follow. */
    watch: () => void open(),
    /** Called with the content of the user's clipboard, so `onCopy` doesn't return it. */
    async write(text: string, html: string) {
      known = JSON.stringify({ text, html, picture: '' } satisfies ClipboardContent)
      await runOn(await open(), `writeAll(${JSON.stringify({ text, html })})`)
    },
    dispose: () => stopListening?.(),
  }
}

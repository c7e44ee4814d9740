import type { PageConnection } from '../surface.js'
import type { ViewReport } from './protocol.js'

const WORLD = 'live-window'
const BINDING = '__liveWindow'
/** Only for the app's own pages: in others an agent may be typing already. */
const BLUR_WHEN_LOADED = `addEventListener('DOMContentLoaded', () => location.protocol === 'file:' && blurPage())`

/** Injects the view script into a view's page, in an isolated world, and exchanges messages with it. */
export function connectViewScript(
  page: PageConnection,
  script: string,
  onReport: (report: ViewReport) => void,
  hasFocus: boolean,
) {
  /** The frame that has reported last, which is the one that the user works in. */
  let context: number | undefined
  /** The page's main frame, once something was evaluated there. */
  let main: number | undefined

  const forget = (gone?: number) => {
    if (gone === undefined || gone === context) context = undefined
    if (gone === undefined || gone === main) main = undefined
  }
  const stopListening = [
    page.on('Runtime.executionContextsCleared', () => forget()),
    page.on<{ executionContextId: number }>('Runtime.executionContextDestroyed', (event) =>
      forget(event.executionContextId),
    ),
    page.on<{ name: string; payload: string; executionContextId: number }>(
      'Runtime.bindingCalled',
      ({ name, payload, executionContextId }) => {
        if (name !== BINDING) return
        const report = JSON.parse(payload) as ViewReport
        if (report.about !== 'pointer') context = executionContextId
        onReport(report)
      },
    ),
  ]
  /** It fails only when the page has closed. */
  const send = (method: string, parameters: object) => void page.call(method, parameters).catch(() => {})
  send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD })
  send('Page.addScriptToEvaluateOnNewDocument', { source: script, worldName: WORLD, runImmediately: true })

  let blurring: Promise<{ identifier: string }> | undefined
  /** A new page believes that it has the focus. It loses it before anybody can type there. */
  function blurNewPages(isWanted: boolean) {
    blurring?.then((added) => send('Page.removeScriptToEvaluateOnNewDocument', added)).catch(() => {})
    const source = BLUR_WHEN_LOADED
    blurring = isWanted ? page.call('Page.addScriptToEvaluateOnNewDocument', { source, worldName: WORLD }) : undefined
    blurring?.catch(() => {})
  }
  blurNewPages(!hasFocus)

  const mainContext = async () => {
    const { frameTree } = await page.call<{ frameTree: { frame: { id: string } } }>('Page.getFrameTree')
    const world = { frameId: frameTree.frame.id, worldName: WORLD }
    main = (await page.call<{ executionContextId: number }>('Page.createIsolatedWorld', world)).executionContextId
    return main
  }

  async function evaluate(expression: string) {
    try {
      // Without a wait if possible: what the app itself does to the page's focus next must come after this.
      const parameters = { contextId: main ?? (await mainContext()), expression, returnByValue: true }
      return (await page.call<{ result: { value?: unknown } }>('Runtime.evaluate', parameters)).result.value
    } catch {
      main = undefined
      return undefined // The page has closed, or changed.
    }
  }

  return {
    /** Called when the view gains or loses the keyboard focus. */
    setFocus(focused: boolean) {
      void evaluate(focused ? 'restoreFocus()' : 'blurPage()')
      blurNewPages(!focused)
    },
    answerPicker(id: number, value: number | string) {
      const expression = `answerPicker(${JSON.stringify(id)}, ${JSON.stringify(value)})`
      send('Runtime.evaluate', { contextId: context, expression, userGesture: true })
    },
    /**
     * Chromium's clipboard can't hold files, so this dispatches a synthetic paste event. Returns false if the page
     * ignores it.
     */
    async pasteFiles(files: string[], text: string, html: string): Promise<boolean> {
      const { result } = await page.call<{ result: { objectId: string } }>('Runtime.evaluate', {
        contextId: context ?? (await mainContext()),
        expression: `Object.assign(document.createElement('input'), { type: 'file', multiple: true })`,
      })
      const { objectId } = result
      await page.call('DOM.setFileInputFiles', { files, objectId })
      const taken = await page.call<{ result: { value: boolean } }>('Runtime.callFunctionOn', {
        objectId,
        functionDeclaration: 'function (text, html) { return pasteFiles(this, text, html) }',
        arguments: [{ value: text }, { value: html }],
        returnByValue: true,
        userGesture: true,
      })
      await page.call('Runtime.releaseObject', { objectId })
      return taken.result.value
    },
    dispose() {
      for (const end of stopListening) end()
    },
  }
}

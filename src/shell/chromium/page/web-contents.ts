import { EventEmitter, once } from 'node:events'
import { readFileSync } from 'node:fs'
import { pathToFileURL } from 'node:url'
import { isWebAddress } from '../../../shared/web-rules.js'
import type {
  ContextMenuParams,
  MessageBoxOptions,
  SchemePrivileges,
  ShellWebContents,
  WebPreferences,
  WindowOpenHandler,
  WindowRequest,
} from '../../shell.js'
import type { BrowserTargets } from '../browser/browser-targets.js'
import { guardDestroyed } from '../guard-destroyed.js'
import { createImage } from '../image.js'
import type { IpcMain } from '../ipc-main.js'
import { shellEvent } from '../shell-event.js'
import { deliverByFile, LONG_TEXT } from './deliver-by-file.js'
import { filesIn } from './given-files.js'
import { createNavigation } from './navigation.js'
import { createPageDebugger } from './page-debugger.js'
import { createPageDialogs } from './page-dialogs.js'
import { createPageHealth } from './page-health.js'
import { createPageHistory } from './page-history.js'
import { createPageMessages } from './page-messages.js'
import { observePage } from './page-observer.js'
import { createPageRequests } from './page-requests.js'
import { createPageTarget, type PageAppearance } from './page-target.js'
import { createPageVisibility } from './page-visibility.js'
import type { Partition } from './partition.js'
import type { Popup } from './popups.js'

export interface WebContentsDependencies {
  targets: BrowserTargets
  partition: Partition
  ipc: IpcMain
  appearance: PageAppearance
  privileges: ReadonlyMap<string, SchemePrivileges>
  /** Gives the page the keyboard focus. */
  focus(id: number): void
  isFocused(id: number): boolean
  /** For pages without a window-open handler of their own. */
  openWindow: WindowOpenHandler
  showMessageBox(id: number, options: MessageBoxOptions): Promise<{ response: number }>
}

/** After a load, about half of a page's heap is garbage, which an idle page would keep. */
const TIDY_MS = 5_000

/** As in Electron, the title of a web page without one is its address. */
function addressAsTitle(url: string) {
  if (!isWebAddress(url)) return ''
  const { host, pathname, search, hash } = new URL(url)
  return host + (pathname + search + hash).replace(/^\/$/, '')
}

let lastId = 0
let lastScript = 0
/** The page in which the user has last clicked or pressed a key, unless she writes. */
let lastUsed = 0
let writesIn = 0
/** The page that has the keyboard, or gets it back when she returns from another program. */
let lastFocused = 0
let lastUseAt = 0

/** Implements Electron's `webContents` on a page of the browser. */
export function createWebContents(dependencies: WebContentsDependencies, preferences: WebPreferences, popup?: Popup) {
  const { preload, backgroundThrottling = true } = preferences
  let current = preferences
  const { targets, partition, ipc, appearance } = dependencies
  const id = ++lastId
  const events = new EventEmitter().setMaxListeners(0)
  const opener = popup?.opener
  const hasJustUsed = lastUsed === opener?.contents.id && performance.now() - lastUseAt < 2_000
  // A tool that works in the opener may have opened the window, unless the user has just pressed something there.
  const openedBy = (hasJustUsed || !opener?.contents.debugger.isAttached()) && opener?.contents.id
  /** Shared by pages that have opened one another, since a dialog of one stops them all. Emits `use`. */
  const related = (popup?.canAccessOpener && opener?.related) || new EventEmitter().setMaxListeners(0)
  const page = createPageTarget(async () => popup ?? targets.open(await partition.contextId), targets.close, appearance)
  if (popup) page.open()
  const mainFrame: ShellWebContents['mainFrame'] = {
    get url() {
      return navigation.url
    },
    executeJavaScript: (code, userGesture) => evaluate(code, userGesture),
  }
  let title = ''
  let destroyed = false
  let ignoresMenuShortcuts = false
  let askWindow = dependencies.openWindow

  /** As in Electron, a message's frame is null once the page has another document. */
  function senderFrame() {
    const { documentId } = navigation
    return () => (!destroyed && navigation.documentId === documentId ? mainFrame : null)
  }

  const visibility = createPageVisibility(page, targets.windows, backgroundThrottling)
  const { pageDebugger, choosesFiles, emulatesFocus } = createPageDebugger(page, targets, visibility.settled)
  const storage = partition.follow(page)
  const messages =
    preload === undefined
      ? null
      : createPageMessages(page, readFileSync(preload, 'utf8'), {
          receive: (message) => !destroyed && ipc.receive(contents, senderFrame(), message),
          answers: () => ipc.answers(contents, senderFrame()),
        })
  const navigation = createNavigation(page, events, {
    async beforeLoad(url) {
      page.open()
      const permitted = partition.permit(contents, url)
      await opened
      await Promise.all([messages?.ready(), storage?.beforeLoad(url), permitted, visibility.settled()])
    },
    beforeDocument,
  })
  async function beforeDocument(url: string) {
    await Promise.all([storage?.beforeDocument(url), partition.permit(contents, url)])
  }
  const requests = createPageRequests(page, partition.schemes, dependencies.privileges, navigation.mayLoad)
  const dialogs = createPageDialogs(page, events, {
    async show(options) {
      // The dialog of a page in another task would interrupt the user in this one. But what she uses must not seem dead.
      await Promise.race([visibility.untilShown(), once(related, 'use')])
      // What she writes elsewhere must not answer a question. An alert has only one answer.
      const hasDefault = (lastFocused === id && [id, openedBy].includes(lastUsed)) || options.cancelId === 0
      return dependencies.showMessageBox(id, hasDefault ? options : { ...options, defaultId: -1 })
    },
    suppression: () =>
      current.safeDialogs ? (current.safeDialogsMessage ?? 'Prevent this app from creating additional dialogs') : null,
    keepPage: navigation.stopNext,
  })
  const health = createPageHealth(events, dialogs)
  events.on('focus', () => (lastFocused = id))
  /** While she writes elsewhere, a load is not her doing. Once she has finished, what it holds up must not seem dead. */
  const noteLoad = async (before = navigation.documentId) => {
    await visibility.untilShown()
    if ([0, id].includes(writesIn)) related.emit('use')
    else setTimeout(() => navigation.isLoadingMainFrame && navigation.documentId === before && noteLoad(before), 1_000)
  }
  events.on('did-start-navigation', (to) => to.isMainFrame && !to.isSameDocument && noteLoad())
  events.on('before-input-event', (_event, { key, control, meta }) => {
    lastUseAt = performance.now()
    const isLetter = /^(.|Process)$/u.test(key) && !control && !meta
    // A space may also press a button.
    if (key !== ' ') lastUsed = isLetter ? 0 : id
    // Other keys, such as Shift and Backspace, belong to the sentence.
    if (isLetter || key === 'Enter') writesIn = isLetter ? id : 0
  })

  page.on<{ type: string; args: { value?: unknown; description?: string }[] }>(
    'Runtime.consoleAPICalled',
    ({ type, args }) => {
      const message = args.map(({ value, description }) => String(value ?? description ?? value)).join(' ')
      events.emit(
        'console-message',
        shellEvent({ message, level: type === 'warning' || type === 'error' ? type : 'info' }),
      )
    },
  )

  let tidying: NodeJS.Timeout | undefined
  events.on('did-stop-loading', () => {
    clearTimeout(tidying)
    tidying = setTimeout(() => page.send('HeapProfiler.collectGarbage'), TIDY_MS).unref()
  })

  function destroy() {
    if (destroyed) return
    destroyed = true
    clearTimeout(tidying)
    stopSchemes()
    stopZooms()
    events.emit('destroyed')
    // As in Electron, nothing is reported of a destroyed page: a listener that asks it for its address would throw.
    events.removeAllListeners()
  }
  const stopSchemes = partition.onSchemes(() => requests.start())
  const stopZooms = partition.zooms.onChange(() => page.setAppearance({ zoom: partition.zooms.get(navigation.url) }))
  page.onEnd(destroy)

  events.prependListener('did-navigate', () => {
    title = ''
  })
  events.on('did-navigate', () => {
    page.setAppearance({ zoom: partition.zooms.get(navigation.url) })
    if (current.focusOnNavigation !== false) dependencies.focus(id)
  })
  const history = createPageHistory(page, events, navigation, async () => {
    page.open()
    await opened
    await Promise.all([messages?.ready(), visibility.settled()])
  })

  const opened = page.opened.then(async ({ targetId }) => {
    targets.onCrash(targetId, (details) => events.emit('render-process-gone', shellEvent(), details))
    for (const domain of ['Page', 'Runtime', 'DOM']) page.send(`${domain}.enable`)
    page.applyColours()
    observePage(page, {
      title(latest) {
        title = latest || addressAsTitle(navigation.url)
        events.emit('page-title-updated', shellEvent(), title)
      },
      state: history.keepState,
      link(url) {
        const answer = askWindow({ url, referrer: { url: '' } })
        if (answer.action === 'allow') answer.createWindow({})
      },
    })
    messages?.start()
    requests.start()
    // The initial empty document starts only now, and would abort a load that started before it.
    await page.call('Runtime.runIfWaitingForDebugger')
  })
  opened.catch(destroy)

  const loadEnded = () =>
    new Promise<void>((resolve, reject) => {
      const end = () => {
        events.off('did-stop-loading', end).off('destroyed', end)
        if (destroyed) reject(new Error('Object has been destroyed'))
        else resolve()
      }
      events.on('did-stop-loading', end).on('destroyed', end)
    })

  async function evaluate(code: string, userGesture = false) {
    await visibility.settled()
    // A long script is kept in the page first, under a name of its own.
    const kept = `globalThis.longScript${++lastScript}`
    const keep = () => deliverByFile(page, undefined, code, `(script) => { ${kept} = script }`).catch(() => false)
    const isKept = code.length >= LONG_TEXT && (await keep())
    const expression = isKept ? `{ const script = ${kept}; delete ${kept}; (0, eval)(script) }` : code
    const { result, exceptionDetails } = await page.call<{
      result: { value?: unknown }
      exceptionDetails?: { text: string; exception?: { description?: string; value?: unknown } }
    }>('Runtime.evaluate', { expression, userGesture, awaitPromise: true, returnByValue: true })
    if (!exceptionDetails) return result.value
    const { text, exception } = exceptionDetails
    const firstLine = exception?.description?.split('\n')[0]?.replace(/^\w*Error: /, '')
    throw new Error(firstLine ?? String(exception?.value ?? text))
  }

  function reportPress(
    method: string,
    { type, key, modifiers = 0 }: { type?: string; key?: string; modifiers?: number } = {},
  ) {
    // By then, most pages have answered a click with their dialog, and a double click has ended.
    if (type === 'mousePressed' || type === 'mouseWheel') setTimeout(() => related.emit('use'), 300)
    if (type === 'mousePressed' || type === 'drop') [lastUsed, writesIn] = [id, 0]
    if (type === 'mousePressed') lastUseAt = performance.now()
    if (type === 'mousePressed') events.emit('before-mouse-event', shellEvent(), { type: 'mouseDown' })
    else if (method === 'Input.dispatchKeyEvent' && type !== 'keyUp') {
      const held = { control: (modifiers & 2) > 0, meta: (modifiers & 4) > 0 }
      events.emit('before-input-event', shellEvent(), { type: 'keyDown', key, ...held })
    } else if (method === 'Input.imeSetComposition' || method === 'Input.insertText') {
      events.emit('before-input-event', shellEvent(), { type: 'keyDown', key: 'Process' })
    }
  }

  const contents: ShellWebContents = guardDestroyed<ShellWebContents>({
    id,
    session: partition.session,
    mainFrame,
    debugger: pageDebugger,
    isDestroyed: () => destroyed,
    close(options) {
      if (options?.waitForBeforeUnload) return page.send('Page.close')
      destroy()
      page.close().catch(() => {})
    },
    getURL: () => navigation.url,
    getTitle: () => title,
    loadURL: (url) => navigation.load(url),
    loadFile(path, { hash } = {}) {
      const url = pathToFileURL(path)
      if (hash) url.hash = hash
      return navigation.load(url.href)
    },
    closeDialogs: () => dialogs.closeBoxes(),
    reload: navigation.reload,
    stop: () => page.send('Page.stopLoading'),
    isLoading: () => navigation.isLoading,
    isLoadingMainFrame: () => navigation.isLoadingMainFrame,
    focus: () => dependencies.focus(id),
    isFocused: () => dependencies.isFocused(id),
    send: (channel, ...values) => messages?.send(channel, ...values),
    async executeJavaScript(code, userGesture) {
      if (!navigation.url || navigation.isLoadingMainFrame) await loadEnded()
      return evaluate(code, userGesture)
    },
    async capturePage(area) {
      page.open()
      const clip = area && { ...area, scale: 1 }
      const { data } = await visibility.whilePainting(emulatesFocus(), () =>
        page.call<{ data: string }>('Page.captureScreenshot', { format: 'png', clip }),
      )
      return createImage(Buffer.from(data, 'base64'))
    },
    setIgnoreMenuShortcuts(ignore) {
      ignoresMenuShortcuts = ignore
    },
    setZoomLevel: (level) => partition.zooms.set(navigation.url, 1.2 ** level),
    getZoomLevel: () => Math.log(page.zoom) / Math.log(1.2),
    navigationHistory: history.navigationHistory,
    setWindowOpenHandler(handler) {
      askWindow = handler
    },
    on: events.on.bind(events),
    removeListener: events.removeListener.bind(events),
  })

  return {
    contents,
    target: page,
    /**
     * Dispatches the user's input to the page. Detects an unresponsive page, and sends it the paths of dropped files
     * first.
     */
    call<Result = unknown>(method: string, parameters?: object) {
      reportPress(method, parameters)
      const send = () => page.call<Result>(method, parameters)
      const files = filesIn(parameters)
      // A file without a known path would count as pasted, and be left out of the request.
      return health.watch(method, messages && files.length > 0 ? messages.sendFilePaths(files).then(send) : send())
    },
    emitContextMenu: (params: ContextMenuParams) => void events.emit('context-menu', shellEvent(), params),
    emitFocus: (focused: boolean) => void events.emit(focused ? 'focus' : 'blur'),
    get url() {
      return navigation.url || (popup?.firstUrl ?? '')
    },
    /** As in Electron, the view that adopts a pop-up replaces all of its preferences. */
    prefer(next: WebPreferences) {
      current = next
    },
    beforeDocument,
    related,
    setShown: visibility.setShown,
    choosesFiles,
    ignoresMenuShortcuts: () => ignoresMenuShortcuts,
    partition,
    askWindow: (details: WindowRequest) => askWindow(details),
  }
}

export type WebContents = ReturnType<typeof createWebContents>

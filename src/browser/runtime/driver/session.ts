import { EventEmitter } from 'node:events'
import { setTimeout as pause } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import { allowDownloads } from '../../../base/guard-downloads.js'
import type { Caller } from '../../../shared/tools.js'
import type { ShellEvent, ShellWebContents } from '../../../shell/shell.js'
import type { TypedPage } from '../../../tools/page-input.js'
import { TAKE_MESSAGES } from '../../../tools/page-messages.js'
import { watchPerson } from '../../../tools/person-use.js'
import type { ActResult, BrowserDialog, DriverOptions, TabDriver, TabInfo } from '../tab-driver.js'
import { MAIN_SESSION } from './frame.js'
import { watchRequests } from './loading.js'
import { createRefTable } from './refs.js'
import { refusal } from './refusals.js'

const DOMAINS = ['Page', 'DOM', 'Accessibility', 'Runtime']
/** Only the events are needed: the page would keep the contents of all its responses. */
const NO_CONTENTS = { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }
const AUTO_ATTACH = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true }
/** A page that doesn't respond for this long after its command was aborted is blocked by an endless script. */
const STUCK_MS = 1_000

type Events = ProtocolMapping.Events

/** A tab's DevTools sessions (its own and those of cross-site iframes) and the state that their events report. */
export function createPageSession(
  webContents: ShellWebContents,
  { onChange, onPersonUse, mayOpenPopup }: Required<DriverOptions>,
) {
  const devTools = webContents.debugger
  const events = new EventEmitter()
  const refs = createRefTable()
  /** By session id, in the order of attachment: settles when its set-up has ended. */
  const children = new Map<string, Promise<void>>()
  /** Each frame's default script context. */
  const contexts = new Map<string, { contextId: number; sessionId: string }>()
  const pending = new Set<{ sessionId?: string; signal?: AbortSignal; reject(error: Error): void }>()
  let mainFrameId = ''
  let generation = 0
  let documents = 0
  let isSetUp = false
  /** Input of the agent that the page has not acknowledged. */
  let inputs = 0
  let hasCrashed = false
  let isNavigatingAway = false
  /** A script of the document had to be ended: it may lack some of its contents for good. */
  let isCutShort = false
  let recovering: Promise<unknown> | undefined
  let dialog: BrowserDialog | undefined
  /** The pop-up or the opener whose dialog it is: that stops the page as well. */
  let asking: TabDriver | undefined
  const openDialog = () => (asking && asking.info().dialog !== dialog ? undefined : dialog)
  let started: Pick<ActResult, 'popup' | 'download' | 'unsavedInput' | 'canceledPrompt'> = {}

  function on<Name extends keyof Events>(name: Name, listener: (event: Events[Name][0], sessionId: string) => void) {
    events.on(name, listener)
    return () => void events.removeListener(name, listener)
  }

  /** Settles as the work does, or at once when the page can no longer finish it. `signal` is that of its command. */
  function interruptible<Result>(work: Promise<Result>, signal?: AbortSignal, sessionId?: string) {
    return new Promise<Result>((resolve, reject) => {
      const entry = { sessionId, signal, reject }
      pending.add(entry)
      work.then(resolve, reject).finally(() => pending.delete(entry))
    })
  }

  /** Rejects the pending work of one command, or all of it, and returns the sessions that have not responded. */
  function interrupt(error: Error, signal?: AbortSignal) {
    const meant = [...pending].filter((entry) => !signal || entry.signal === signal)
    for (const entry of meant) {
      pending.delete(entry)
      entry.reject(error)
    }
    return [...new Set(meant.flatMap(({ sessionId }) => sessionId ?? []))]
  }

  const post = async (method: string, params: object, sessionId: string) =>
    devTools.sendCommand(method, params, sessionId || undefined)

  async function enable(sessionId: string) {
    await Promise.all([
      ...DOMAINS.map((domain) => post(`${domain}.enable`, {}, sessionId)),
      post('Network.enable', NO_CONTENTS, sessionId),
      // A page may show a message right after it has arrived, and take it away before the first look.
      post('Page.addScriptToEvaluateOnNewDocument', { source: TAKE_MESSAGES }, sessionId),
      post('Target.setAutoAttach', AUTO_ATTACH, sessionId),
    ])
  }

  const requests = watchRequests(on)

  function setDialog(next?: BrowserDialog, related?: TabDriver) {
    dialog = next
    asking = related
    onChange()
    // The page responds to no command until the dialog has been answered.
    if (next) interrupt(refusal('dialog_open'))
  }

  function invalidate(isSameDocument = false) {
    generation++
    if (!isSameDocument) documents++
    requests.mayHaveStarted = true
    // A message of another page also holds up the next document.
    if (!asking?.info().dialog) setDialog()
  }

  function forgetContexts(sessionId: string, contextId?: number) {
    for (const [frameId, known] of contexts) {
      if (known.sessionId === sessionId && (contextId ?? known.contextId) === known.contextId) contexts.delete(frameId)
    }
  }

  function detach() {
    if (!webContents.isDestroyed() && devTools.isAttached()) devTools.detach()
  }

  async function isAnswered(sessionId: string, method = 'Runtime.evaluate', params: object = { expression: '0' }) {
    const answer = post(method, params, sessionId).catch(() => {})
    return Promise.race([answer.then(() => true), pause(STUCK_MS, false, { ref: false })])
  }

  /** Checks for a response first: on a page that is merely waiting, this would terminate the next script instead. */
  async function endStuckScript(sessionId: string) {
    if (await isAnswered(sessionId)) return
    if (openDialog()) return
    isCutShort = true
    await isAnswered(sessionId, 'Runtime.terminateExecution', {})
  }

  on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    if (targetInfo.type !== 'iframe') return
    const ready = enable(sessionId).catch(() => {})
    children.set(sessionId, ready)
  })
  on('Target.detachedFromTarget', ({ sessionId }) => {
    children.delete(sessionId)
    forgetContexts(sessionId)
    refs.drop((ref) => ref.frame.sessionId === sessionId)
  })
  on('Page.frameNavigated', ({ frame: { id, parentId } }, sessionId) => {
    const isMain = !sessionId && !parentId
    if (isMain) mainFrameId = id
    else contexts.delete(id)
    // Not before, since a download begins in the same way.
    refs.drop(({ frame }) => isMain || frame.frameId === id || frame.owners.some(({ frameId }) => frameId === id))
  })
  on('Runtime.executionContextCreated', ({ context: { id, auxData } }, sessionId) => {
    if (auxData?.isDefault && auxData.frameId) contexts.set(auxData.frameId, { contextId: id, sessionId })
  })
  on('Runtime.executionContextDestroyed', (event, sessionId) => forgetContexts(sessionId, event.executionContextId))
  on('Runtime.executionContextsCleared', (_, sessionId) => forgetContexts(sessionId))
  on('Page.javascriptDialogOpening', ({ type, message = '', defaultPrompt }) => {
    // The shell answers these itself, at once.
    if (type === 'beforeunload' || type === 'prompt') return
    setDialog({ type, message, ...(defaultPrompt && { defaultPrompt }) })
  })
  on('Page.javascriptDialogClosed', ({ result }) => {
    if (!result && dialog?.type === 'confirm') started.canceledPrompt = dialog.message
    // After the agent's answer the box would stay, and block the window.
    webContents.closeDialogs()
    setDialog()
  })
  on('Page.frameRequestedNavigation', ({ frameId, disposition }) => {
    if (frameId === mainFrameId && disposition === 'currentTab') isNavigatingAway = true
  })
  on('Page.windowOpen', ({ url = '', windowName = '' }) => {
    started.popup = { url, windowName, ...(!mayOpenPopup(url) && { refused: true }) }
  })
  for (const event of ['Page.downloadWillBegin', 'Browser.downloadWillBegin'] as const) {
    on(event, ({ url = '', suggestedFilename = '' }) => (started.download = { url, suggestedFilename }))
  }

  const forgetField = () => (session.field = undefined)
  const person = watchPerson(webContents, () => inputs > 0, onPersonUse, forgetField)
  const onMessage = (_: unknown, method: string, params: unknown, sessionId?: string) =>
    void events.emit(method, params, sessionId ?? MAIN_SESSION)
  function onDetach() {
    isSetUp = false
    children.clear()
    contexts.clear()
    requests.running.clear()
    refs.drop(() => true)
    invalidate()
  }
  const listeners = Object.entries({
    'did-start-navigation'({ isMainFrame, isSameDocument }: { isMainFrame: boolean; isSameDocument: boolean }) {
      if (!isMainFrame) return
      hasCrashed = false
      isCutShort &&= isSameDocument
      invalidate(isSameDocument)
    },
    'did-navigate-in-page': (_: unknown, _url: string, isMainFrame: boolean) => isMainFrame && invalidate(true),
    'page-title-updated': onChange,
    'will-prevent-unload'(event: ShellEvent) {
      if (!event.defaultPrevented) started.unsavedInput = true
    },
    'prompt-canceled'(_event: ShellEvent, question: string) {
      started.canceledPrompt = question
    },
    destroyed() {
      invalidate()
      interrupt(refusal('tab_closed'))
    },
    'render-process-gone'() {
      hasCrashed = true
      interrupt(refusal('tab_crashed'))
      detach()
    },
  })
  devTools.on('message', onMessage)
  devTools.on('detach', onDetach)
  for (const [event, listener] of listeners) webContents.on(event as 'destroyed', listener as () => void)

  const session = {
    webContents,
    refs,
    /** The page is out of sight, but renders for the agent. */
    rendersHidden: false,
    filtered: Promise.resolve() as TypedPage['filtered'],
    saved: undefined as TypedPage['saved'],
    field: undefined as TypedPage['field'],
    children: children as ReadonlyMap<string, Promise<void>>,
    contextOf: (frameId: string) => contexts.get(frameId),
    allContexts: () => [...contexts.values()],
    on,
    interruptible,
    /** Incremented whenever the main document or its address changes, or the debugger is detached. */
    get generation() {
      return generation
    },
    /** The same, but for a mere change of address. */
    get documents() {
      return documents
    },
    info(): TabInfo {
      if (webContents.isDestroyed()) return { url: '', title: '닫힌 탭' }
      const dialog = openDialog()
      return { url: webContents.getURL(), title: webContents.getTitle(), ...(dialog && { dialog }) }
    },

    /** What the page has started, or refused, since `resetStarted`. Each is reported once to the agent. */
    takeStarted({ isReviewer }: Caller = {}) {
      const taken = started
      if (!isReviewer) started = {}
      return taken
    },
    resetStarted() {
      requests.mayHaveStarted = true
      started = {}
      isNavigatingAway = false
      allowDownloads(webContents)
    },
    /** The page has requested a navigation since `resetStarted`. The browser's own event for it comes later. */
    isNavigatingAway: () => isNavigatingAway,

    settled: () => recovering,
    requests,
    isCutShort: () => isCutShort,
    person,

    /** Attaches at first use, so that a tab which only the user operates has no debugger. */
    async connect(signal?: AbortSignal) {
      if (hasCrashed) throw refusal('tab_crashed')
      if (openDialog()) throw refusal('dialog_open')
      try {
        if (!devTools.isAttached()) devTools.attach('1.3')
      } catch {
        throw refusal('debugger_unavailable')
      }
      if (isSetUp) return
      const setUp = Promise.all([post('Page.getFrameTree', {}, MAIN_SESSION), enable(MAIN_SESSION)])
      const [tree] = await interruptible(setUp, signal, MAIN_SESSION)
      mainFrameId = (tree as Protocol.Page.GetFrameTreeResponse).frameTree.frame.id
      isSetUp = true
    },

    send(method: string, params: object, sessionId: string, signal?: AbortSignal) {
      if (openDialog()) throw refusal('dialog_open')
      if (sessionId && !children.has(sessionId)) throw refusal('stale_ref')
      const sent = interruptible(post(method, params, sessionId), signal, sessionId)
      if (!method.startsWith('Input.')) return sent
      inputs++
      return sent.finally(() => inputs--)
    },

    /** Sends without waiting for a result, as for clean-up, and does nothing once the session is detached. */
    sendWithoutResult(method: string, params: object, sessionId: string) {
      if (!isSetUp || (sessionId && !children.has(sessionId))) return
      post(method, params, sessionId).catch(() => {})
    },

    async watchDialogs(related: TabDriver) {
      const { debugger: other } = related.webContents
      other.on('message', async (_event, method) => {
        const asked = method === 'Page.javascriptDialogOpening' && related.info().dialog
        // Pages of different sites, or without access to one another, don't stop each other.
        if (!asked || (await isAnswered(MAIN_SESSION))) return
        // Meanwhile it may have been answered, or the page may have asked something itself.
        if (openDialog() || related.info().dialog !== asked) return
        setDialog(asked, related)
      })
      // Some payments and logins refuse a debugger, so the user's own windows get none.
      if (!devTools.isAttached() || person.hasJustActed()) return
      // At once, since a dialog that is open already isn't reported. Throws for an opener, which is attached.
      other.attach('1.3')
      await other.sendCommand('Page.enable')
    },

    async answerDialog(answer: Protocol.Page.HandleJavaScriptDialogRequest) {
      const answered = dialog
      try {
        await (asking?.webContents.debugger ?? devTools).sendCommand('Page.handleJavaScriptDialog', answer)
      } finally {
        // The page may have opened its next dialog already.
        if (dialog === answered) setDialog()
      }
    },

    /** For a command that is aborted before it has changed anything. A load continues, and the refs stay valid. */
    release(signal: AbortSignal) {
      const sessions = interrupt(refusal('execution_canceled'), signal)
      // While the next document is loading, a healthy page doesn't respond either.
      if (sessions.length === 0 || webContents.isDestroyed() || webContents.isLoadingMainFrame()) return
      recovering = Promise.all(sessions.map(endStuckScript))
    },

    cancel(isLook = false) {
      const sessions = interrupt(refusal('execution_canceled'))
      if (webContents.isDestroyed()) return
      if (!isLook || webContents.isLoading()) webContents.stop()
      // A new attachment would receive no event for the open dialog, and nothing could answer it.
      if (openDialog()) return
      if (sessions.length === 0) return detach()
      recovering = Promise.all(sessions.map(endStuckScript)).then(() => openDialog() || detach())
    },

    dispose() {
      detach()
      devTools.removeListener('message', onMessage)
      devTools.removeListener('detach', onDetach)
      for (const [event, listener] of listeners) webContents.removeListener(event, listener)
    },
  }
  return session
}

export type PageSession = ReturnType<typeof createPageSession>

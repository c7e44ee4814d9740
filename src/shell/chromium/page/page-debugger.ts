/*
 * Opens an extra DevTools session to a page on request, forwards its events as `message` and runs
 * commands on it. The shared state holds the promise of the session, not the session itself, so
 * that commands can be sent while attaching is still under way. The identity of that promise tells
 * attachments apart: events and endings of an earlier one are ignored.
 */
import { EventEmitter } from 'node:events'
import { fieldsOf } from '../../../shared/read-value.js'
import type { ShellDebugger } from '../../shell.js'
import type { BrowserTargets } from '../browser/browser-targets.js'
import type { DevToolsSession } from '../browser/devtools-connection.js'
import { shellEvent } from '../shell-event.js'
import type { PageTarget } from './page-target.js'

/** A DevTools session with a page for the app's tools, separate from the one that controls the view. */
export function createPageDebugger(page: PageTarget, targets: BrowserTargets, settled: () => Promise<void>) {
  const events = new EventEmitter().setMaxListeners(0)
  let current: Promise<DevToolsSession> | null = null
  let choosesFiles = false
  let emulatesFocus = false

  function ended(which: Promise<DevToolsSession>) {
    // Makes the end of an attachment count once: after `detach`, the session's own end finds
    // another value here and emits nothing.
    if (current !== which) return
    current = null
    choosesFiles = false
    emulatesFocus = false
    events.emit('detach', shellEvent(), 'target closed')
  }

  const pageDebugger = {
    attach() {
      if (current) throw new Error('Debugger is already attached to the target')
      if (page.ended) throw new Error('No target available')
      page.open()
      const attached: Promise<DevToolsSession> = page.opened.then(async ({ targetId }) => {
        const session = await targets.attach(targetId)
        session.onAny((method, parameters, sessionId) => {
          if (current === attached) events.emit('message', shellEvent(), method, parameters, sessionId)
        })
        session.onEnd(() => ended(attached))
        return session
      })
      current = attached
      // `attach` returns before the session exists, so a failure to open it is reported as a
      // `detach` event.
      attached.catch(() => ended(attached))
    },
    detach() {
      const attached = current
      if (!attached) return
      // Comes first so that a new `attach` is possible at once, even if the old session is still
      // being opened or closed.
      ended(attached)
      attached.then((session) => targets.detach(session)).catch(() => {})
    },
    isAttached: () => current !== null,
    async sendCommand(method, parameters = {}, sessionId) {
      const attached = current
      if (!attached) throw new Error('No target available')
      const session = await attached
      await settled()
      // The attachment may have ended, or been replaced, during the two waits above.
      if (current !== attached) throw new Error('target closed while handling command')
      if (sessionId) return targets.sessionById(sessionId).call(method, parameters as object)
      const result = await session.call(method, page.scaled(method, parameters as object))
      // Reached only if the command succeeded, so a rejected one leaves the flag as it was.
      if (method === 'Page.setInterceptFileChooserDialog') choosesFiles = fieldsOf(parameters).enabled === true
      if (method === 'Emulation.setFocusEmulationEnabled') emulatesFocus = fieldsOf(parameters).enabled === true
      return result
    },
    on: events.on.bind(events),
    removeListener: events.removeListener.bind(events),
  } as ShellDebugger
  return { pageDebugger, choosesFiles: () => choosesFiles, emulatesFocus: () => emulatesFocus }
}

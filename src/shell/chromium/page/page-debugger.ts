import { EventEmitter } from 'node:events'
import { fieldsOf } from '../../../shared/read-value.js'
import type { ShellDebugger } from '../../shell.js'
import type { BrowserTargets } from '../browser/browser-targets.js'
import type { DevToolsSession } from '../browser/devtools-connection.js'
import { shellEvent } from '../shell-event.js'
import type { PageTarget } from './page-target.js'

/** A DevTools line to a page for the app's tools, apart from the one by which the view itself is run. */
export function createPageDebugger(page: PageTarget, targets: BrowserTargets, settled: () => Promise<void>) {
  const events = new EventEmitter().setMaxListeners(0)
  let line: Promise<DevToolsSession> | null = null
  let choosesFiles = false

  function ended(which: Promise<DevToolsSession>) {
    if (line !== which) return
    line = null
    choosesFiles = false
    events.emit('detach', shellEvent(), 'target closed')
  }

  const pageDebugger = {
    attach() {
      if (line) throw new Error('Debugger is already attached to the target')
      if (page.ended) throw new Error('No target available')
      page.open()
      const attached: Promise<DevToolsSession> = page.opened.then(async ({ targetId }) => {
        const session = await targets.attach(targetId)
        session.onAny((method, parameters, sessionId) => {
          if (line === attached) events.emit('message', shellEvent(), method, parameters, sessionId)
        })
        session.onEnd(() => ended(attached))
        return session
      })
      line = attached
      attached.catch(() => ended(attached))
    },
    detach() {
      const attached = line
      if (!attached) return
      ended(attached)
      attached.then((session) => targets.detach(session)).catch(() => {})
    },
    isAttached: () => line !== null,
    async sendCommand(method, parameters = {}, sessionId) {
      const attached = line
      if (!attached) throw new Error('No target available')
      const session = await attached
      await settled()
      if (line !== attached) throw new Error('target closed while handling command')
      if (sessionId) return targets.child(sessionId).call(method, parameters as object)
      const result = await session.call(method, page.scaled(method, parameters as object))
      if (method === 'Page.setInterceptFileChooserDialog') choosesFiles = fieldsOf(parameters).enabled === true
      return result
    },
    on: events.on.bind(events),
    removeListener: events.removeListener.bind(events),
  } as ShellDebugger
  return { pageDebugger, choosesFiles: () => choosesFiles }
}

import type { BridgeTable, Operation, PageSide } from '../shared/bridge/operations.js'
import { BRIDGE_CHANNEL } from '../shared/bridge/transport.js'

/** The part of Electron's `ipcRenderer` that the bridge uses. */
export interface PageIpc {
  send(channel: string, ...values: unknown[]): void
  sendSync(channel: string): unknown
  on(channel: string, listener: (event: unknown, ...values: unknown[]) => void): unknown
}
type Callback = (payload: unknown) => void

/** Returns a factory for the page's bridge objects. All share one IPC channel. */
export function createPageSide(ipc: PageIpc, locals: Record<string, (value: unknown) => unknown> = {}) {
  const waiting = new Map<number, { resolve(answer: unknown): void; reject(error: Error): void }>()
  const subscriptions = new Map<string, Set<{ callback: Callback }>>()
  // Starts at a random number: an answer to the previous document of this view must not match a request of this one.
  let lastRequest = Math.floor(Math.random() * 2 ** 48)

  function settle(id: number, value: unknown, failed: boolean) {
    const request = waiting.get(id)
    waiting.delete(id)
    if (failed) request?.reject(new Error(String(value)))
    else request?.resolve(value)
  }
  function publish(name: string, payload: unknown) {
    for (const { callback } of [...(subscriptions.get(name) ?? [])]) {
      try {
        callback(payload)
      } catch (error) {
        // An error in one listener must not stop the others.
        console.error(error)
      }
    }
  }
  ipc.on(BRIDGE_CHANNEL, (_event, target, value, failed) => {
    if (typeof target === 'number') settle(target, value, failed === true)
    else publish(String(target), value)
  })

  function subscribe(name: string, callback: Callback) {
    const callbacks = subscriptions.get(name) ?? new Set()
    subscriptions.set(name, callbacks)
    const subscription = { callback }
    callbacks.add(subscription)
    return () => {
      callbacks.delete(subscription)
    }
  }

  function operation({ kind }: Operation, name: string) {
    switch (kind) {
      case 'request':
        return (...values: unknown[]) =>
          new Promise((resolve, reject) => {
            ipc.send(BRIDGE_CHANNEL, name, values, ++lastRequest)
            waiting.set(lastRequest, { resolve, reject })
          })
      case 'notice':
        return (...values: unknown[]) => ipc.send(BRIDGE_CHANNEL, name, values)
      case 'event':
        return (callback: Callback) => subscribe(name, callback)
      case 'query':
        return () => ipc.sendSync(name)
      case 'local':
        return locals[name]
    }
  }

  return function pageSide<Table extends BridgeTable>(object: string, table: Table): PageSide<Table> {
    return Object.fromEntries(
      Object.entries(table).map(([name, declared]) => [
        name,
        operation(declared, 'aliasOf' in declared ? String(declared.aliasOf) : `${object}.${name}`),
      ]),
    ) as PageSide<Table>
  }
}

import { type Base64, createValueCodec, type ValueCodec } from './value-codec.js'

/*
 * These functions are sent to pages as source text, so they must not use anything from outside themselves.
 *
 * Each page has two scripts. The relay runs in an isolated world, which the page's scripts can't access, and holds the
 * DevTools binding to the main process. The preload script runs in the page's main world, before any script of the
 * page. They find each other through an event with a secret name, and then exchange messages as events of a detached
 * node.
 */

/** The isolated world of the relay. The binding exists only there. */
export const RELAY_WORLD = 'wrenfield-relay'
export const RELAY_BINDING = 'wrenfieldRelay'

type PageEvent = { detail: string; relatedTarget: MessageNode; preventDefault(): void }
interface MessageNode {
  addEventListener(name: string, listener: (event: PageEvent) => void, options?: object): void
  dispatchEvent(event: unknown): boolean
}
interface RelayScope {
  document: MessageNode
  CustomEvent: new (name: string, options: { detail: string }) => unknown
  deliver?: (text: string) => void
  [binding: string]: unknown
}

function relay(scope: RelayScope, binding: string, secret: string, opening: string) {
  // An older relay script has already run in this document: pass it the newer messages.
  if (scope.deliver) return scope.deliver(opening)
  const send = scope[binding] as (text: string) => void
  scope.document.addEventListener(
    secret,
    (event) => {
      const node = event.relatedTarget
      event.preventDefault()
      node.addEventListener('out', ({ detail }) => send(detail))
      scope.deliver = (text) => void node.dispatchEvent(new scope.CustomEvent('in', { detail: text }))
      scope.deliver(opening)
    },
    { once: true },
  )
}

interface PageScope {
  document: MessageNode & { createElement(name: string): MessageNode }
  CustomEvent: (new (name: string, options: { detail: string }) => unknown) & { prototype: object }
  FocusEvent: new (name: string, options: { relatedTarget: MessageNode; cancelable: boolean }) => unknown
  Uint8Array: { fromBase64(text: string): Uint8Array }
  scheduler: { postTask(task: () => void, options: { priority: 'user-blocking' }): unknown }
  console: { error(...values: unknown[]): void }
  [name: string]: unknown
}
interface KnownFile {
  name: string
  size: number
  lastModified: number
  path: string
}
type Listener = (event: object, ...values: unknown[]) => void
type Preload = (require: (name: string) => unknown, module: { exports: object }, exports: object) => void

function startPreload(scope: PageScope, secret: string, makeCodec: (base64: Base64) => ValueCodec, preload: Preload) {
  const { CustomEvent, FocusEvent, document, console, scheduler } = scope
  // Saved now, so that functions which the page's scripts replace later can't read the app's messages.
  const { apply } = Reflect
  const { postTask } = scheduler
  const { defineProperty, entries, freeze, fromEntries, getOwnPropertyDescriptor } = Object
  const detailOf = getOwnPropertyDescriptor(CustomEvent.prototype, 'detail')!.get!
  const node = document.createElement('i')
  const { dispatchEvent } = node
  const codec = makeCodec({
    encode: (bytes) => (bytes as Uint8Array & { toBase64(): string }).toBase64(),
    decode: (text) => scope.Uint8Array.fromBase64(text),
  })

  const listeners = new Map<string, Listener[]>()
  let answers: Record<string, unknown> = {}
  let files: KnownFile[] = []
  // Each message is dispatched in a task of its own, as with IPC: microtasks of one message run before the next.
  const arrived: [string, ...unknown[]][] = []
  let isFirst = true
  function dispatchNext() {
    const [channel, ...values] = arrived.shift()!
    for (const listener of listeners.get(channel) ?? []) {
      try {
        listener({}, ...values)
      } catch (error) {
        console.error(error)
      }
    }
  }
  const take: Record<string, (...values: never[]) => void> = {
    message(...message: [string, ...unknown[]]) {
      arrived.push(message)
      // The first one runs in the current task.
      if (isFirst) dispatchNext()
      else apply(postTask, scheduler, [dispatchNext, { priority: 'user-blocking' }])
      isFirst = false
    },
    answers(latest: Record<string, unknown>) {
      answers = latest
    },
    files(latest: KnownFile[]) {
      files = [...latest, ...files].slice(0, 200)
    },
  }
  node.addEventListener('in', (event) => {
    isFirst = arrived.length === 0
    for (const [kind, ...values] of codec.decode(apply(detailOf, event, [])) as [string, ...never[]][]) {
      take[kind]!(...values)
    }
  })

  let waiting: string[] = []
  function flush() {
    const detail = `[${waiting.join()}]`
    waiting = []
    apply(dispatchEvent, node, [new CustomEvent('out', { detail })])
  }
  const ipcRenderer = {
    send(...message: unknown[]) {
      // Messages of one task are sent as one batch.
      if (waiting.push(codec.encode(message)) === 1) Promise.resolve().then(flush)
    },
    sendSync(channel: string) {
      if (!(channel in answers)) throw new Error(`No cached answer for "${channel}"`)
      return codec.decode(codec.encode(answers[channel]))
    },
    on(channel: string, listener: Listener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener])
      return ipcRenderer
    },
    removeListener(channel: string, listener: Listener) {
      const left = (listeners.get(channel) ?? []).filter((other) => other !== listener)
      listeners.set(channel, left)
      return ipcRenderer
    },
  }

  function exposed(value: unknown): unknown {
    if (typeof value === 'function') return (...values: unknown[]) => apply(value, undefined, values)
    if (Array.isArray(value)) return freeze(value.map(exposed))
    if (typeof value !== 'object' || value === null) return value
    return freeze(fromEntries(entries(value).map(([name, inside]) => [name, exposed(inside)])))
  }
  const electron = {
    ipcRenderer,
    contextBridge: {
      executeInMainWorld: ({ func, args = [] }: { func: () => unknown; args?: unknown[] }) =>
        apply(func, undefined, args),
      exposeInMainWorld(name: string, api: unknown) {
        if (name in scope) throw new Error('Cannot bind an API on top of an existing property on the window object')
        defineProperty(scope, name, { value: exposed(api), enumerable: true })
      },
    },
    webUtils: {
      getPathForFile({ name, size, lastModified }: KnownFile) {
        const known = files.find((file) => file.name === name && file.size === size)
        return known && Math.abs(known.lastModified - lastModified) < 2_000 ? known.path : ''
      },
    },
  }
  const require = (name: string) => {
    if (name === 'electron') return electron
    throw new Error(`module not found: ${name}`)
  }

  // No relay handles the event: an older preload script in this document is connected already.
  if (document.dispatchEvent(new FocusEvent(secret, { relatedTarget: node, cancelable: true }))) return
  const module = { exports: {} }
  try {
    preload(require, module, module.exports)
  } catch (error) {
    console.error('Unable to load preload script', error)
  }
}

const inMainFrame = (call: string) => `if (window === top) { ${call} }`

export function relayScript(secret: string, opening: string) {
  const values = [RELAY_BINDING, secret, opening].map((value) => JSON.stringify(value))
  return inMainFrame(`(${relay})(globalThis, ${values.join()})`)
}

export function preloadScript(secret: string, preload: string) {
  const run = `function (require, module, exports) {\n${preload}\n}`
  return inMainFrame(`(${startPreload})(globalThis, ${JSON.stringify(secret)}, ${createValueCodec}, ${run})`)
}

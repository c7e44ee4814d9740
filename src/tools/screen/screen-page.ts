import { setTimeout as pause } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import { allowDownloads } from '../../base/guard-downloads.js'
import type { ShellWebContents } from '../../shell/shell.js'
import { type KeyName, keyEvents } from '../keys.js'
import { FROM_MIDDLE, leaveField, type Point, pressMouse, type TypedPage } from '../page-input.js'
import { watchPerson } from '../person-use.js'
import { IS_OTHER } from '../rows.js'
import { REMOVE_CALLOUT_SCRIPT } from './screen-page-scripts.js'

const DISCONNECTED = '화면 연결이 끊겼어요. 잠시 뒤 다시 시도하세요.'
const MOVE_WAIT_MS = 40
const REDRAW_MS = 50

type Commands = ProtocolMapping.Commands

function resultOf({ result, exceptionDetails }: Protocol.Runtime.EvaluateResponse) {
  if (!exceptionDetails) return result
  const { exception, text } = exceptionDetails
  throw new Error(exception?.description?.split('\n')[0]?.replace(/^Error: /, '') ?? String(exception?.value ?? text))
}

/** The DevTools commands that the screen tools send to the web app. The screen capture attaches the debugger. */
export function createScreenPage(view: ShellWebContents) {
  const dbg = view.debugger
  /** A crashed page never responds: its pending commands are rejected here. */
  const waiting = new Set<() => void>()
  let hasDomains = false
  let hasCrashed = false
  let isMarked = false
  let documentNumber = 0
  /** Clicks and keys that the page has not acknowledged, and loads that have not ended. */
  let acts = 0
  /** The keys with which the user has written in the page. */
  let keys = 0
  const isActing = () => acts > 0
  const forgetField = () => (page.field = undefined)
  watchPerson(view, isActing, (isWriting) => (keys += Number(isWriting)), forgetField)

  function disconnect() {
    hasDomains = false
    for (const fail of waiting) fail()
  }
  dbg.on('detach', disconnect)
  view.on('render-process-gone', () => {
    hasCrashed = true
    disconnect()
  })
  view.on('did-navigate', () => {
    hasCrashed = false
    documentNumber += 1
    page.saved = undefined
  })

  function send<Method extends keyof Commands>(method: Method, params?: Commands[Method]['paramsType'][0]) {
    return new Promise<Commands[Method]['returnType']>((resolve, reject) => {
      const fail = () => reject(new Error(DISCONNECTED))
      if (view.isDestroyed() || hasCrashed || !dbg.isAttached()) return fail()
      const isInput = method.startsWith('Input.')
      if (isInput) acts++
      waiting.add(fail)
      dbg
        .sendCommand(method, params)
        .then(
          (answer) => resolve(answer as Commands[Method]['returnType']),
          (error: Error) => (/navigated|destroyed|closed|crashed/i.test(error.message) ? fail() : reject(error)),
        )
        .finally(() => {
          if (isInput) acts--
          waiting.delete(fail)
        })
    })
  }

  /** Evaluates an expression in the page's own world, as a user gesture. Fails when the document is replaced. */
  async function evaluate<Value = unknown>(expression: string): Promise<Value> {
    const params = { expression, returnByValue: true, awaitPromise: true, userGesture: true }
    return resultOf(await send('Runtime.evaluate', params)).value
  }

  /** Otherwise the page could never free the elements that were inspected. */
  const release = (objectId: string) => void send('Runtime.releaseObject', { objectId }).catch(() => {})

  async function callFunction(backendNodeId: number, call: Protocol.Runtime.CallFunctionOnRequest, values: unknown[]) {
    const { objectId = '' } = (await send('DOM.resolveNode', { backendNodeId })).object
    const params = { ...call, objectId, arguments: values.map((value) => ({ value })) }
    return resultOf(await send('Runtime.callFunctionOn', params).finally(() => release(objectId)))
  }

  async function measure(backendNodeId: number) {
    const content = await send('DOM.getContentQuads', { backendNodeId }).catch(() => null)
    const quad = content?.quads[0] ?? (await send('DOM.getBoxModel', { backendNodeId })).model.content
    const xs = quad.filter((_, index) => index % 2 === 0)
    const ys = quad.filter((_, index) => index % 2 === 1)
    const [x, y] = [Math.min(...xs), Math.min(...ys)]
    const [width, height] = [Math.max(...xs) - x, Math.max(...ys) - y]
    const shift = await page.callOnNode<Point>(backendNodeId, FROM_MIDDLE)
    return { x, y, width, height, centre: { x: x + width / 2 + shift.x, y: y + height / 2 + shift.y } }
  }

  const page = {
    webContents: view,
    filtered: Promise.resolve() as TypedPage['filtered'],
    saved: undefined as TypedPage['saved'],
    field: undefined as TypedPage['field'],
    send,
    evaluate,
    /** Counts the documents that the view has shown. Node ids mean nothing in another one. */
    documentNumber: () => documentNumber,
    isActing,
    personKeys: () => keys,
    /** Loads another page, which counts as an act of the agent. */
    whileLoading(load: () => Promise<void>) {
      acts++
      return load().finally(() => {
        acts--
      })
    },

    async ensureDomains() {
      if (hasDomains) return
      for (const domain of ['Page', 'DOM', 'Accessibility', 'Overlay'] as const) await send(`${domain}.enable`)
      hasDomains = true
    },

    /** While the user types elsewhere, the page wouldn't hear that its fields are entered and left. Until the turn ends. */
    keepFocus: () => send('Emulation.setFocusEmulationEnabled', { enabled: true }),

    /** While the domain is enabled, the page keeps a second tree of elements. Overlay stays enabled for highlights. */
    async release() {
      if (!hasDomains) return
      hasDomains = false
      await leaveField(this, true)
      // Not awaited: the page may ask something as its field is left, and answers only after the user has.
      void send('Emulation.setFocusEmulationEnabled', { enabled: false }).catch(() => {})
      void send('Accessibility.disable').catch(() => {})
    },

    /** A result with `error` is a refusal, whose message is thrown. */
    async callOnNode<Value>(node: number, functionDeclaration: string, ...values: unknown[]): Promise<Value> {
      const call = { functionDeclaration, returnByValue: true, awaitPromise: true }
      const { value } = await callFunction(node, call, values)
      if (value?.error) throw new Error(value.message)
      return value
    },

    /** The elements that a function on an element returns as a list. */
    async nodesFrom(node: number, functionDeclaration: string, ...values: unknown[]) {
      const serializationOptions = { serialization: 'deep', maxDepth: 1 } as const
      const list = await callFunction(node, { functionDeclaration, serializationOptions }, values)
      if (list.objectId) release(list.objectId)
      const elements: { value: { backendNodeId: number } }[] = list.deepSerializedValue?.value
      return elements.map(({ value }) => value.backendNodeId)
    },

    /** The element that an expression yields, "frame" when it yields that text, else null. */
    async findNode(expression: string): Promise<number | 'frame' | null> {
      const { objectId, value } = resultOf(await send('Runtime.evaluate', { expression }))
      if (!objectId) return value === 'frame' ? value : null
      return (await send('DOM.describeNode', { objectId }).finally(() => release(objectId))).node.backendNodeId
    },

    /**
     * Scrolls an element into view and measures it, in CSS pixels of the viewport. A table that draws only the rows in
     * view then draws others, and moves it: it is measured until it stays.
     */
    async nodeBox(backendNodeId: number) {
      let box = await measure(backendNodeId)
      for (let tries = 0; tries < 5; tries++) {
        await send('DOM.scrollIntoViewIfNeeded', { backendNodeId }).catch(() => {})
        const { x, y } = box
        box = await measure(backendNodeId)
        if (box.x === x && box.y === y) break
        await pause(REDRAW_MS)
      }
      return box
    },

    /** Resolves once the page has received the move. */
    async mouseMove({ x, y }: Point) {
      const moved = send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y }).then(() => true)
      // A move waits for the next frame, which a hidden page doesn't draw. A key without any effect flushes it.
      while (!(await Promise.race([moved, pause(MOVE_WAIT_MS, false)]))) {
        await send('Input.dispatchKeyEvent', { type: 'keyUp', key: 'Shift', code: 'ShiftLeft' })
      }
    },

    /** Clicks at a point, where the given element is. */
    async mouseClick(point: Point, clickCount: number, target: number | null): Promise<void> {
      let isOther = false
      async function centre(node: number) {
        const found = await measure(node)
        isOther = await page.callOnNode<boolean>(node, IS_OTHER, true)
        // Released outside the page, the mouse clicks nothing there.
        return isOther ? { x: -1, y: -1 } : found.centre
      }
      await pressMouse(this, send, point, clickCount, target === null ? undefined : () => centre(target))
      if (isOther) throw new Error('The node does not belong to the entry any more')
    },

    async keyPress(key: KeyName) {
      this.field = { backendNodeId: 0, isLeft: false }
      for (const event of keyEvents(key)) await send('Input.dispatchKeyEvent', event)
    },

    /** Carries out an input, and yields whether the page asked for a file. The file chooser stays closed then. */
    async asksForFile(input: () => Promise<void>) {
      let isAsked = false
      const listen = (_event: unknown, method: string) => {
        if (method === 'Page.fileChooserOpened') isAsked = true
      }
      dbg.on('message', listen)
      allowDownloads(view)
      try {
        await send('Page.setInterceptFileChooserDialog', { enabled: true })
        await input()
      } finally {
        // The page answers this after it has reported a chooser. From then on, the user's own click opens one again.
        await send('Page.setInterceptFileChooserDialog', { enabled: false }).catch(() => {})
        dbg.removeListener('message', listen)
      }
      return isAsked
    },

    async highlightNode(backendNodeId: number, colour: { r: number; g: number; b: number }) {
      isMarked = true
      const highlightConfig = { contentColor: { ...colour, a: 0.25 }, borderColor: { ...colour, a: 1 } }
      await send('Overlay.highlightNode', { backendNodeId, highlightConfig })
    },

    /** Removes the highlight and its callout. Never fails. */
    async clearHighlight() {
      if (!isMarked) return
      isMarked = false
      await Promise.allSettled([send('Overlay.hideHighlight'), evaluate(REMOVE_CALLOUT_SCRIPT)])
    },
  }
  return page
}

export type ScreenPage = ReturnType<typeof createScreenPage>

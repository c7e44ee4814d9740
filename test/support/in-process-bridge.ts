// A main process and its pages in one program: messages are copied and arrive in order, as between processes.
import { createPageSide } from '../../src/preload/page-side.js'
import type { PageRole, PageSide } from '../../src/shared/bridge/operations.js'
import { BRIDGE } from '../../src/shared/bridge/tables.js'
import { createPageBridge } from '../../src/shell/page-bridge.js'
import type { Shell, ShellFrame, ShellWebContents } from '../../src/shell/shell.js'

type Listener = (event: object, ...values: unknown[]) => void
type PageObjects = { [Name in keyof typeof BRIDGE]: PageSide<(typeof BRIDGE)[Name]> }
const mainFrame: ShellFrame = { url: 'file:///page/index.html' }

export function createInProcessBridge() {
  const listeners = new Map<string, Listener>()
  const bridge = createPageBridge({
    on: (channel: string, listener: Listener) => listeners.set(channel, listener),
  } as Shell['ipcMain'])

  /** Opens a page; `frame` sends in the name of an embedded frame. */
  function open(role: PageRole | null, frame: ShellFrame = mainFrame) {
    let document: Listener | undefined
    const sender = {
      mainFrame,
      isDestroyed: () => false,
      send: (_channel: string, ...values: unknown[]) => {
        const copies = structuredClone(values)
        setImmediate(() => document?.({}, ...copies))
      },
    } as unknown as ShellWebContents
    if (role) bridge.registerPage(sender, role)

    function load() {
      const pageSide = createPageSide({
        on: (_channel, listener) => {
          document = listener
        },
        send: (channel, ...values) => {
          const copies = structuredClone(values)
          setImmediate(() => listeners.get(channel)?.({ sender, senderFrame: frame }, ...copies))
        },
        sendSync: (channel) => {
          const event = { sender, senderFrame: frame, returnValue: null as unknown }
          listeners.get(channel)?.(event)
          return structuredClone(event.returnValue)
        },
      })
      return Object.fromEntries(
        Object.entries(BRIDGE).map(([name, table]) => [name, pageSide(name, table)]),
      ) as PageObjects
    }
    return { sender, load, ...load() }
  }
  return { bridge, open }
}

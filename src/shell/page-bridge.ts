import type { Operation, PageRole, RequestOperation } from '../shared/bridge/operations.js'
import {
  BRIDGE,
  type EventName,
  type EventPayload,
  type NoticeListener,
  type NoticeName,
  type QueryAnswer,
  type QueryName,
  type RequestHandler,
  type RequestName,
} from '../shared/bridge/tables.js'
import { BRIDGE_CHANNEL } from '../shared/bridge/transport.js'
import { messageOf } from '../shared/message-of.js'
import type { Shell, ShellFrame, ShellWebContents } from './shell.js'

/** The sender of a message. */
export interface PageEvent {
  readonly sender: ShellWebContents
  /** Null when the frame no longer exists. */
  readonly senderFrame: ShellFrame | null
  readonly role: PageRole | null
}

type Handler = (event: PageEvent, ...values: unknown[]) => unknown
type Refuse = (event: PageEvent) => unknown
type AnyRequest = RequestOperation<never[], unknown>

/** The operations that the main process handles, by full name. */
const operations = new Map<string, Operation>(
  Object.entries(BRIDGE).flatMap(([object, table]) =>
    Object.entries<Operation>(table)
      .filter(([, operation]) => !('aliasOf' in operation))
      .map(([name, operation]): [string, Operation] => [`${object}.${name}`, operation]),
  ),
)

const refusalOf = ({ role }: PageEvent, refusal: unknown) => (typeof refusal === 'function' ? refusal(role) : refusal)
const isMainFrame = ({ sender, senderFrame }: PageEvent) => !senderFrame || senderFrame === sender.mainFrame

/**
 * The main process's side of the bridge: handles requests and notices of the pages that may send them, and sends
 * events. Responses and events of one page share a channel, so that they arrive in order.
 */
export function createPageBridge(
  ipcMain: Shell['ipcMain'],
  { log = console.warn }: { log?: (text: string) => void } = {},
) {
  const roles = new WeakMap<ShellWebContents, PageRole>()
  const requests = new Map<string, { handler: Handler; refuse?: Refuse }>()
  const notices = new Map<string, Handler[]>()

  const mayAsk = (event: PageEvent, from: readonly PageRole[]) =>
    event.role !== null && from.includes(event.role) && isMainFrame(event)

  /** The operation is declared, but has no handler: a bug. */
  const logUnhandled = (name: string) => log(`[bridge] no handler for ${name}`)

  function result(event: PageEvent, name: string, { from, refusal }: AnyRequest, values: unknown[]) {
    const registered = requests.get(name)
    if (!registered) {
      logUnhandled(name)
      return refusalOf(event, refusal)
    }
    if (mayAsk(event, from)) return registered.handler(event, ...values)
    return registered.refuse?.(event) ?? refusalOf(event, refusal)
  }

  async function answer(event: PageEvent, name: string, operation: AnyRequest, values: unknown[], id: unknown) {
    const reply = (...answered: unknown[]) => {
      if (!event.sender.isDestroyed()) event.sender.send(BRIDGE_CHANNEL, id, ...answered)
    }
    try {
      const answered = result(event, name, operation, values)
      // A synchronous result is sent at once, before any later event.
      reply(answered instanceof Promise ? await answered : answered)
    } catch (error) {
      reply(messageOf(error), true)
    }
  }

  function notify(event: PageEvent, name: string, values: unknown[]) {
    if (!notices.has(name)) logUnhandled(name)
    for (const listener of notices.get(name) ?? []) {
      try {
        listener(event, ...values)
      } catch (error) {
        log(`[bridge] ${name}: ${messageOf(error)}`)
      }
    }
  }

  ipcMain.on(BRIDGE_CHANNEL, ({ sender, senderFrame }, name, values, id) => {
    const operation = operations.get(String(name))
    if (!operation || !Array.isArray(values)) return
    const event = { sender, senderFrame, role: roles.get(sender) ?? null }
    if (operation.kind === 'request') void answer(event, String(name), operation, values, id)
    else if (operation.kind === 'notice' && mayAsk(event, operation.from)) notify(event, String(name), values)
  })

  return {
    /** Sets the role of a page, when its view is created. A page without a role can only use the queries. */
    registerPage(page: ShellWebContents, role: PageRole) {
      roles.set(page, role)
    },
    /**
     * Registers a request's handler. `refuse` may return a better response than the table's for a page that lacks the
     * permission.
     */
    handle<Name extends RequestName>(name: Name, handler: RequestHandler<Name, PageEvent>, refuse?: Refuse) {
      if (requests.has(name)) throw new Error(`"${name}" has a handler already`)
      requests.set(name, { handler: handler as Handler, refuse })
    },
    on<Name extends NoticeName>(name: Name, listener: NoticeListener<Name, PageEvent>) {
      notices.set(name, [...(notices.get(name) ?? []), listener as Handler])
    },
    /** Registers the handler of a synchronous query, which any page may send. */
    answerQuery<Name extends QueryName>(name: Name, answerNow: () => QueryAnswer<Name>) {
      ipcMain.on(name, (event) => {
        event.returnValue = answerNow()
      })
    },
    send<Name extends EventName>(page: ShellWebContents, name: Name, ...payload: EventPayload<Name>) {
      if (!page.isDestroyed()) page.send(BRIDGE_CHANNEL, name, ...payload)
    },
  }
}

export type PageBridge = ReturnType<typeof createPageBridge>

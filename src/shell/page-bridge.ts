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

/** Who sent a message. */
export interface PageEvent {
  readonly sender: ShellWebContents
  /** null when the frame has gone meanwhile. */
  readonly senderFrame: ShellFrame | null
  readonly role: PageRole | null
}

type Handler = (event: PageEvent, ...values: unknown[]) => unknown
type Refuse = (event: PageEvent) => unknown
type AnyRequest = RequestOperation<never[], unknown>

/** The operations that the main process answers, by full name. */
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
 * The main process's side of every page: takes requests and notices from the pages that may send them, and sends
 * events. Answers and events of one page travel on one channel, so that they arrive in the order in which they left.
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

  /** Declared, but nobody has registered it: a fault of the program. */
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
      // What is known now leaves now, before any event that follows.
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
    /** Says what a page is, when its view is made. An unknown page reaches nothing but the queries. */
    registerPage(page: ShellWebContents, role: PageRole) {
      roles.set(page, role)
    },
    /** Answers a request. `refuse` may know a better answer than the table for a page that must not ask. */
    handle<Name extends RequestName>(name: Name, handler: RequestHandler<Name, PageEvent>, refuse?: Refuse) {
      if (requests.has(name)) throw new Error(`"${name}" has a handler already`)
      requests.set(name, { handler: handler as Handler, refuse })
    },
    on<Name extends NoticeName>(name: Name, listener: NoticeListener<Name, PageEvent>) {
      notices.set(name, [...(notices.get(name) ?? []), listener as Handler])
    },
    /** Answers a synchronous query of any page. */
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

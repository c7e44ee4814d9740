/*
 * Lets many owners share one bridge subscription per request or notice name, and picks the right
 * owner's handler when an event arrives. The first registration for a name subscribes to the
 * bridge; later ones just change the per-owner map that the subscribed callback reads. `scope`
 * binds those maps to one owner, and its `dispose` takes that owner out of them.
 */
import { NO_TASK } from '../shared/bridge/operations.js'
import type { NoticeListener, NoticeName, RequestHandler, RequestName } from '../shared/bridge/tables.js'
import type { PageBridge, PageEvent } from '../shell/page-bridge.js'

type Handler = (event: PageEvent, ...values: unknown[]) => unknown

/** Routes each page's requests and notices to the handlers of the task that owns the page. */
export function createTaskIpcRouter<Owner extends object>(
  bridge: Pick<PageBridge, 'handle' | 'on'>,
  ownerFor: (event: PageEvent) => Owner | null | undefined,
) {
  const handlers = new Map<string, Map<Owner, Handler>>()
  const listeners = new Map<string, Map<Owner, Set<Handler>>>()

  // An event from a subframe has no owner, so content embedded in a task's page can't reach that
  // task's handlers.
  const ownerOf = (event: PageEvent) =>
    event.senderFrame && event.senderFrame !== event.sender.mainFrame ? undefined : ownerFor(event)
  function registeredFor<Registered>(byOwner: Map<Owner, Registered>, event: PageEvent) {
    const owner = ownerOf(event)
    return owner && byOwner.get(owner)
  }

  function handlersOf(name: RequestName) {
    const known = handlers.get(name)
    if (known) return known
    const byOwner = new Map<Owner, Handler>()
    handlers.set(name, byOwner)
    const dispatch: Handler = (event, ...values) => {
      // Looked up when the event arrives, so a replaced or disposed handler takes effect without
      // touching the bridge.
      const handler = registeredFor(byOwner, event)
      return handler ? handler(event, ...values) : NO_TASK
    }
    // Checked before the operation's own permissions: a page without a task always gets this response.
    bridge.handle(name, dispatch as RequestHandler<RequestName, PageEvent>, (event) =>
      registeredFor(byOwner, event) ? undefined : NO_TASK,
    )
    return byOwner
  }

  function listenersOf(name: NoticeName) {
    const known = listeners.get(name)
    if (known) return known
    const byOwner = new Map<Owner, Set<Handler>>()
    listeners.set(name, byOwner)
    bridge.on(name, (event: PageEvent, ...values: unknown[]) => {
      // The copy keeps the current round unchanged when a listener adds or removes listeners.
      for (const listener of [...(registeredFor(byOwner, event) ?? [])]) listener(event, ...values)
    })
    return byOwner
  }

  return {
    scope(owner: Owner) {
      return {
        // A second handler for the same name and owner replaces the first, whereas `on` collects
        // listeners.
        handle<Name extends RequestName>(name: Name, handler: RequestHandler<Name, PageEvent>) {
          handlersOf(name).set(owner, handler as Handler)
        },
        on<Name extends NoticeName>(name: Name, listener: NoticeListener<Name, PageEvent>) {
          const byOwner = listenersOf(name)
          byOwner.set(owner, (byOwner.get(owner) ?? new Set()).add(listener as Handler))
        },
        dispose() {
          // The bridge subscriptions stay; afterwards this owner's requests get `NO_TASK`.
          for (const byOwner of [...handlers.values(), ...listeners.values()]) byOwner.delete(owner)
        },
      }
    },
  }
}

export type TaskIpcScope = ReturnType<ReturnType<typeof createTaskIpcRouter>['scope']>

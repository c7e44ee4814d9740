import { NO_TASK } from '../shared/bridge/operations.js'
import type { NoticeListener, NoticeName, RequestHandler, RequestName } from '../shared/bridge/tables.js'
import type { PageBridge, PageEvent } from '../shell/page-bridge.js'

type Handler = (event: PageEvent, ...values: unknown[]) => unknown

/** Lets every task answer its own pages as if it were alone: a request goes to the task that owns the asking page. */
export function createTaskIpcRouter<Owner extends object>(
  bridge: Pick<PageBridge, 'handle' | 'on'>,
  ownerFor: (event: PageEvent) => Owner | null | undefined,
) {
  const handlers = new Map<string, Map<Owner, Handler>>()
  const listeners = new Map<string, Map<Owner, Set<Handler>>>()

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
    const answer: Handler = (event, ...values) => {
      const handler = registeredFor(byOwner, event)
      return handler ? handler(event, ...values) : NO_TASK
    }
    // A page without a task hears that first, whatever else it may not do.
    bridge.handle(name, answer as RequestHandler<RequestName, PageEvent>, (event) =>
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
      for (const listener of [...(registeredFor(byOwner, event) ?? [])]) listener(event, ...values)
    })
    return byOwner
  }

  return {
    scope(owner: Owner) {
      return {
        handle<Name extends RequestName>(name: Name, handler: RequestHandler<Name, PageEvent>) {
          handlersOf(name).set(owner, handler as Handler)
        },
        on<Name extends NoticeName>(name: Name, listener: NoticeListener<Name, PageEvent>) {
          const byOwner = listenersOf(name)
          byOwner.set(owner, (byOwner.get(owner) ?? new Set()).add(listener as Handler))
        },
        removeHandler(name: RequestName) {
          handlers.get(name)?.delete(owner)
        },
        dispose() {
          for (const byOwner of [...handlers.values(), ...listeners.values()]) byOwner.delete(owner)
        },
      }
    },
  }
}

export type TaskIpcScope = ReturnType<ReturnType<typeof createTaskIpcRouter>['scope']>

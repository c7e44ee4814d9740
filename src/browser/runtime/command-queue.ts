import type { BrowserOutcome } from '../../shared/browser.js'
import { messageOf } from '../../shared/message-of.js'
import { browserError, isBrowserError } from './browser-error.js'
import { EXECUTION_ENDED, failure, ok } from './commands.js'
import { messageFor } from './driver/refusals.js'
import type { CommandContext } from './tab-driver.js'
import type { Tab } from './tab-registry.js'

const STOPPED = '실행을 중단했어요. 이미 보낸 변경의 결과는 탭에서 확인해 주세요.'
const TIMED_OUT = '명령 결과를 확인하지 못했어요. 자동 재시도하지 말고 탭 상태를 확인해 주세요.'

/** One queued or running command. */
export interface CommandRun {
  scope: string
  generation: number
  user: boolean
  untilShown: boolean
  /** Something that may change the page has been sent. */
  started: boolean
  tab: Tab | null
}

function outcomeOfError(error: unknown, { started, tab }: CommandRun): BrowserOutcome {
  const data = tab ? { tabId: tab.id } : undefined
  if (!isBrowserError(error)) {
    console.warn('[browser] 명령을 마치지 못했어요:', messageOf(error))
    return failure('browser_error', '브라우저 작업의 결과를 확인하지 못했어요.', started ? 'unknown' : 'failed', data)
  }
  const { code, message, uncertain, recovery } = error
  const stopped = started ? 'unknown' : 'canceled'
  const status = uncertain ? 'unknown' : code === 'execution_canceled' ? stopped : 'failed'
  return failure(code, message, status, recovery ? { ...data, recovery } : data)
}

/**
 * Runs the agent's commands of a scope one after another, each within a time limit that includes its wait. The user's
 * commands start at once, and nothing waits for them.
 */
export function createCommandQueue({
  timeoutMs,
  now,
  onChange,
}: {
  timeoutMs: number
  now(): number
  onChange(): void
}) {
  const queues = new Map<string, { tail: Promise<void>; blocked: boolean }>()
  const inFlight = new Map<AbortController, CommandRun>()
  const unsettled = new Set<Promise<void>>()

  /** A command of the user is running on the tab. */
  const isUsedByUser = (tab?: Tab | null) => [...inFlight.values()].some((run) => run.user && tab && run.tab === tab)

  return {
    isUsedByUser,

    /** A command of the agent was answered before it had ended, and may still be changing its page. */
    isBlocked: (scope: string) => queues.get(scope)?.blocked ?? false,

    /** Resolves with the outcome of `work`, which may begin and continue only while `mayRun` returns true. */
    add(
      run: CommandRun,
      {
        mayRun,
        work,
        signal,
      }: { mayRun(): boolean; work(context: CommandContext): Promise<Record<string, unknown>>; signal?: AbortSignal },
    ) {
      const queue = queues.get(run.scope) ?? { tail: Promise.resolve(), blocked: false }
      queues.set(run.scope, queue)
      const controller = new AbortController()
      const context: CommandContext = {
        signal: controller.signal,
        user: run.user,
        untilShown: run.untilShown,
        check() {
          if (controller.signal.aborted || !mayRun()) throw browserError('execution_canceled', EXECUTION_ENDED)
        },
        willChange() {
          context.check()
          run.started = true
        },
      }

      return new Promise<BrowserOutcome>((resolve) => {
        let answered = false
        const answer = (outcome: BrowserOutcome) => {
          answered = true
          clearTimeout(timer)
          resolve(outcome)
        }
        /** Answers before the work has ended. While the page may still be changing, nothing new is sent to the scope. */
        const abandon = (code: string, message: string) => {
          if (answered) return
          const { started, tab } = run
          answer(failure(code, message, started ? 'unknown' : 'canceled', tab ? { tabId: tab.id } : undefined))
          if (run.user) return
          // A read that has timed out may be behind a load that never ends. A load of the user's is left alone.
          if ((started || code === 'command_timeout') && !isUsedByUser(tab)) tab?.driver?.cancel(!started)
          if (!started) return
          queue.blocked = true
          if (tab) tab.blocked = true
          onChange()
        }
        const abort = () => controller.abort()
        const timer = setTimeout(() => {
          abandon('command_timeout', run.user ? messageFor('page_silent') : TIMED_OUT)
          abort()
        }, timeoutMs)
        controller.signal.addEventListener('abort', () => abandon('execution_canceled', STOPPED))
        inFlight.set(controller, run)
        if (signal?.aborted) abort()
        signal?.addEventListener('abort', abort)

        const before = run.user ? Promise.resolve() : queue.tail
        const ended = before.then(async () => {
          answer(await work(context).then(ok, (error) => outcomeOfError(error, run)))
          if (run.tab) Object.assign(run.tab, { busy: run.tab.busy - 1, usedAt: now() })
          if (!run.user) {
            if (run.tab) run.tab.blocked = false
            queue.blocked = false
          }
          inFlight.delete(controller)
          signal?.removeEventListener('abort', abort)
          onChange()
        })
        if (!run.user) queue.tail = ended
        unsettled.add(ended)
        void ended.then(() => unsettled.delete(ended))
      })
    },

    abort(isMeant: (run: CommandRun) => boolean = () => true) {
      for (const [controller, run] of [...inFlight]) if (isMeant(run)) controller.abort()
    },

    async drain() {
      await Promise.all(unsettled)
    },
  }
}

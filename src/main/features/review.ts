/*
 * Connects the turn ledger and the turn reviewer to the app's tasks. The reviewer calls back here
 * twice: to get a session for a review, and to report an event. Both callbacks find the task by
 * conversation id, and a missing task means no session or no chat message, not an error. Each
 * event also goes to diagnostics, reduced to a few plain fields.
 */
import { join } from 'node:path'
import type { Reviews } from '../../review/reviews.js'
import { createTurnLedger } from '../../review/turn-ledger.js'
import { createTurnReviewer } from '../../review/turn-review.js'
import { runStep } from '../../runtime/run-step.js'
import type { Services } from '../../runtime/services.js'
import type { Diagnostics } from '../../setup/diagnostics/diagnostics.js'
import { type ReviewEvent, VERDICTS } from '../../shared/reviews.js'
import { isProblem } from '../../shared/transcript/review-words.js'
import type { TaskRegistry } from '../tasks/task-registry.js'

/** Counts only: what a reviewer reads and writes never reaches diagnostics. */
function diagnosticsOf(event: ReviewEvent, auto: boolean) {
  if (event.type === 'start') return { auto, turns: event.turnIds.length }
  if (event.type === 'failed') return { reason: event.reason }
  if (event.type === 'reviewer') return { vendor: event.vendor }
  const count = (wanted: string) => event.result.claims.filter(({ verdict }) => verdict === wanted).length
  // Each verdict in `VERDICTS` gets a key, also with a count of 0, so the records of finished
  // reviews have the same shape.
  return Object.fromEntries(VERDICTS.map((verdict) => [verdict, count(verdict)]))
}

/** Creates the app's one ledger and one reviewer, and sends each review's events to its task. */
export function openReviews(
  { userDataDir }: Pick<Services, 'userDataDir'>,
  tasks: TaskRegistry,
  diagnostics: Pick<Diagnostics, 'record'>,
): Reviews {
  const turnLedger = createTurnLedger({ dir: join(userDataDir, 'turn-ledger') })
  const turnReviewer = createTurnReviewer({
    ledger: turnLedger,
    // Gives null when the conversation has no task or its task has no features.
    startReviewSession: async (start) =>
      tasks.runtimeById(start.conversationId)?.features?.review.startReviewSession(start) ?? null,
    onEvent(event, { auto }) {
      // Looked up anew for each event, because the set of tasks can change while a review runs.
      const task = tasks.runtimeById(event.conversationId)
      void runStep('review', () => task?.sendToChat('agent.onReview', event))
      // The user may have read the answer and gone on to another task.
      if (event.type === 'done' && event.result.claims.some(isProblem)) task?.activity.news()
      void runStep('diagnostics', () =>
        diagnostics.record(`review.${event.type}`, diagnosticsOf(event, auto), event.conversationId),
      )
    },
  })

  return { turnLedger, turnReviewer, reviewReadyVendors: new Set() }
}

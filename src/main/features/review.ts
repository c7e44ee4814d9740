import { join } from 'node:path'
import type { Reviews } from '../../review/reviews.js'
import { createTurnLedger } from '../../review/turn-ledger.js'
import { createTurnReviewer } from '../../review/turn-review.js'
import { runStep } from '../../runtime/run-step.js'
import type { Services } from '../../runtime/services.js'
import type { Diagnostics } from '../../setup/diagnostics/diagnostics.js'
import { messageOf } from '../../shared/message-of.js'
import { refuse } from '../../shared/result.js'
import { type ReviewEvent, VERDICTS } from '../../shared/reviews.js'
import type { TaskRegistry } from '../tasks/task-registry.js'

/** Counts only: what a reviewer reads and writes never reaches diagnostics. */
function diagnosticsOf(event: ReviewEvent, auto: boolean) {
  if (event.type === 'start') return { auto, turns: event.turnIds.length }
  if (event.type === 'failed') return { reason: event.reason }
  const count = (wanted: string) => event.result.claims.filter(({ verdict }) => verdict === wanted).length
  return Object.fromEntries(VERDICTS.map((verdict) => [verdict, count(verdict)]))
}

/** Makes the app's one ledger and one reviewer, routes reviews to their tasks, and handles the setting. */
export function openReviews(
  { userDataDir, bridge, uiState }: Pick<Services, 'userDataDir' | 'bridge' | 'uiState'>,
  tasks: TaskRegistry,
  diagnostics: Pick<Diagnostics, 'record'>,
): Reviews {
  const turnLedger = createTurnLedger({ dir: join(userDataDir, 'turn-ledger') })
  const turnReviewer = createTurnReviewer({
    ledger: turnLedger,
    startReviewSession: async (start) =>
      tasks.runtimeById(start.conversationId)?.features?.review.startReviewSession(start) ?? null,
    onEvent(event, { auto }) {
      void runStep('review', () => tasks.runtimeById(event.conversationId)?.sendToChat('agent.onReview', event))
      void runStep('diagnostics', () => diagnostics.record(`review.${event.type}`, diagnosticsOf(event, auto)))
    },
  })

  bridge.handle('setup.autoReview', (_event, enabled) => {
    try {
      uiState.setAutoReview(enabled === true)
    } catch (error) {
      console.warn('[review] 자동 검수 설정 저장 실패:', messageOf(error))
      return refuse('자동 검수 설정을 저장하지 못했어요. 다시 시도해 주세요.')
    }
    for (const { features } of tasks.present()) features?.review.followSetting()
    return { ok: true }
  })

  return { turnLedger, turnReviewer, reviewReadyVendors: new Set() }
}

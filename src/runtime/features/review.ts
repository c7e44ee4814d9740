/*
 * Keeps the ledger of a task's turns and opens a second agent to review them. Preparing a session
 * stores its servers, folder and vendor, which a later review reuses. Turns are begun, observed
 * and ended in the ledger, and a finished turn may request its own review. When the review is
 * started, the vendors are put in order and tried on the stored context.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Accounts } from '../../accounts/accounts.js'
import { profiledUrl } from '../../product/search-profile.js'
import { shouldAutoReview } from '../../review/auto-review.js'
import { pickReviewModel, type ReviewVendor, reviewVendorOrder } from '../../review/review-policy.js'
import type { ReviewAccount } from '../../review/review-session.js'
import type { Reviews } from '../../review/reviews.js'
import type { ReviewStart } from '../../review/turn-review.js'
import { openWithFallback } from '../../review/vendor-fallback.js'
import { longestStartMs } from '../../setup/start-failures.js'
import { messageOf } from '../../shared/message-of.js'
import type { McpServerEntry, VendorId } from '../../shared/sessions.js'
import { SHOP_SERVER } from '../../shared/transcript/tool-titles.js'
import type { Services } from '../services.js'
import type { ReviewContext, ReviewFeature, TurnOutcome } from './task-features.js'
import type { TaskParts } from './task-parts.js'

/** The conversation's agent may be of another vendor. */
const forReviewer = (vendor: ReviewVendor, server: McpServerEntry) =>
  'url' in server && server.name === SHOP_SERVER ? { ...server, url: profiledUrl(vendor, server.url) } : server

/** Records a task's turns, requests their reviews, and starts the reviewer in the task's folder and with its tools. */
export function addReview(
  { userDataDir, uiState, createSession }: Pick<Services, 'userDataDir' | 'uiState' | 'createSession'>,
  parts: Pick<TaskParts, 'task' | 'conversation' | 'shop' | 'sessions' | 'requests' | 'cleanUp'>,
  { turnLedger, turnReviewer, reviewReadyVendors }: Reviews,
  accounts: Pick<Accounts, 'codex' | 'agentEnv' | 'state' | 'hasOpencodeLogin'>,
): ReviewFeature {
  const { task, conversation, shop, sessions, requests, cleanUp } = parts
  /** The part of the conversation to which the last turn belongs. */
  let { part } = conversation
  // Null until a session has been prepared; until then no review can start, and turns are recorded
  // without a folder.
  let reviewContext: ReviewContext | null = null
  // Goes from false to true and never back: a conversation that once had a private session stays
  // private for its reviews, even when a later session isn't.
  let wasPrivate = false

  const isPrivate = () => wasPrivate || task.features().diagnostics.isPrivate()
  const requestReview = (upToTurnId: string, { auto }: { auto: boolean }) =>
    turnReviewer.request(task.id, { upToTurnId, auto, privateMode: isPrivate() })

  const cancel = () => turnReviewer.cancel(task.id)
  cleanUp.push(cancel)
  // The id comes from the page, so anything but a non-empty string is answered with an error
  // instead of a review.
  requests.handle('agent.requestReview', (_event, upToTurnId) =>
    typeof upToTurnId === 'string' && upToTurnId
      ? { reviewId: requestReview(upToTurnId, { auto: false }) }
      : { error: '검수할 턴을 찾지 못했어요.' },
  )

  const codexLogin = () => join(accounts.codex.home(), 'auth.json')

  /** Only vendors that are known to work: no process is started to find out. */
  function availableReviewVendors(): VendorId[] {
    const { claudeApiKey, opencode } = accounts.state()
    // A copy, because the set comes from outside this task: what is added below holds for this
    // task at this moment, and must not be remembered as readiness.
    const vendors = new Set(reviewReadyVendors)
    // A session that hasn't been disposed shows that its vendor can be started.
    if (sessions.current && !sessions.current.disposed) vendors.add(task.state.get().vendor)
    if (claudeApiKey.enabled) vendors.add('claude')
    if (opencode.activeId || accounts.hasOpencodeLogin()) vendors.add('opencode')
    if (!accounts.codex.error() && existsSync(codexLogin())) vendors.add('codex')
    return [...vendors]
  }

  function accountOf(vendor: ReviewVendor, reviewId: string): ReviewAccount {
    if (vendor === 'claude') return { env: accounts.agentEnv(vendor) }
    if (vendor === 'opencode') {
      const { binPath, activeId } = accounts.state().opencode
      return { env: accounts.agentEnv(vendor), binPath, opencodeAccountId: activeId }
    }
    // Availability was determined before, but the settings or the login file may have changed
    // since, for instance while another vendor was tried. Both are therefore checked again before
    // the paths are used.
    if (accounts.codex.error()) throw new Error('Codex 설정을 읽지 못해 검수 세션을 열지 못했어요.')
    if (!existsSync(codexLogin())) throw new Error('Codex 로그인 정보를 찾지 못해 검수 세션을 열지 못했어요.')
    // Each review has a home of its own, named by its id, so that reviews share no Codex state
    // with each other or with the regular home. The login is passed as a path beside it.
    return { codex: { home: join(userDataDir, 'review-codex-home', reviewId), login: codexLogin() } }
  }

  async function open(vendor: ReviewVendor, context: ReviewContext, start: ReviewStart) {
    const { reviewId, signal, cwd, onReviewer } = start
    // Loaded when a review is opened, so that tasks without one don't load the module.
    const { openReviewSession } = await import('../../review/review-session.js')
    // The task's model list is consulted only when the reviewer is of the same vendor as the
    // reviewed session. For another vendor no model is passed.
    const models = vendor === context.vendor ? task.state.get().models?.[vendor] : undefined
    const model = models && pickReviewModel({ mainModel: models.current, options: models.options })
    // Another shop's page is no evidence for what was done in the conversation's.
    const screen = shop.otherShop() ? [] : [context.screenEntry]
    // The folder named by the review is preferred while it exists; otherwise the last session's is
    // used. The start limit is converted from milliseconds to seconds, so 30,000 would be passed
    // as 30.
    const session = await openReviewSession(
      {
        ...accountOf(vendor, reviewId),
        vendor,
        cwd: cwd && existsSync(cwd) ? cwd : context.cwd,
        servers: [...context.servers.map((server) => forReviewer(vendor, server)), ...screen],
        screenName: context.screenEntry.name,
        options: model ? { model } : {},
        signal,
        readySeconds: longestStartMs(vendor) / 1_000,
      },
      { createSession },
    )
    // Reported only once the session is open, so a vendor that failed to open is never named as
    // the reviewer.
    onReviewer(vendor)
    return session
  }

  function recordTurn({ failed, stopReason }: TurnOutcome) {
    try {
      // A failure outweighs the given reason: a failed turn is stored as 'error' whatever its
      // stopReason says.
      return turnLedger.end(task.id, { stopReason: failed ? 'error' : stopReason })
    } catch (error) {
      console.warn('[review] 턴 원장 저장 실패:', messageOf(error))
      // A ledger that can't be written doesn't break the end of the turn. The null makes endTurn
      // skip both the message to the chat and the automatic review.
      return null
    }
  }

  return {
    sessionPrepared(context) {
      reviewContext = context
      wasPrivate ||= context.isPrivate
    },
    rememberReviewReadiness(vendor, isReady) {
      if (isReady) reviewReadyVendors.add(vendor)
      else reviewReadyVendors.delete(vendor)
    },

    beginTurn({ text }) {
      // The turn is begun in the ledger whether or not the conversation's part has changed; only a
      // change moves the checkpoint below.
      turnLedger.begin(task.id, { userText: text, cwd: reviewContext?.cwd })
      if (part === conversation.part) return
      part = conversation.part
      // What the member before has asked isn't reviewed along with this one's requests.
      turnLedger.setCheckpoint(task.id, turnLedger.latestTurnId(task.id) ?? '')
    },
    observe: (record) => turnLedger.observe(task.id, record),
    endTurn(outcome) {
      // The ledger is closed first in any case, even for a closed task or a changed part; the
      // conditions below only hold back what follows from it.
      const turn = recordTurn(outcome)
      // Another member has signed in meanwhile: the review isn't that one's to request, nor what it finds to fix.
      if (!turn || task.closed || part !== conversation.part) return
      task.sendToChat('agent.onTurnRecorded', { conversationId: task.id, turnId: turn.turnId })
      if (shouldAutoReview(turn, { autoReview: uiState.autoReview() })) requestReview(turn.turnId, { auto: true })
    },

    cancel,
    async startReviewSession(start) {
      // Held in a constant, so that all vendors tried for this review get the same context even if
      // another session is prepared meanwhile.
      const context = reviewContext
      if (!context || task.closed) return null
      // The conversation may have become private while the review waited.
      const privateMode = start.privateMode || isPrivate()
      const order = reviewVendorOrder({ mainVendor: context.vendor, privateMode, available: availableReviewVendors() })
      // Without a vendor in the order there is nothing to try, and null tells the caller so
      // without an error.
      if (order.length === 0) return null
      return openWithFallback(order, (vendor) => open(vendor, context, start), start.signal)
    },
  }
}

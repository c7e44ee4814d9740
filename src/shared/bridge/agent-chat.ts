import type { UpdateStatus } from '../app-state.js'
import type { BrowserContext } from '../browser.js'
import type { FigmaLoginProgress, FigmaState, LoginProgress } from '../diagnosis.js'
import type { ChatAttachment, ChatSendOptions, FileAttachment, PromptRunResult } from '../prompts.js'
import type { Result } from '../result.js'
import type { ReviewEvent } from '../reviews.js'
import type { AgentCapabilities, AskRequest, AskResponse, SessionUpdate, SteerResult, VendorId } from '../sessions.js'
import type { TaskCardEvent, TaskCardSet } from '../task-cards.js'
import type { ConversationMeta, ConversationRecord } from '../tasks.js'
import type { TranscriptItem } from '../transcript.js'
import type { VideoJobSnapshot } from '../video.js'
import type { DragPhase } from './agent-frame.js'
import { event, local, notice, request, TASK_PAGES, taskRequest } from './operations.js'

const chat = ['chat'] as const
const ASK_FROM_CHAT = '채팅에서 요청해 주세요.'

export type AccountAnswer = Result<{ [state: string]: unknown }>
/** Reported by a session that is ready, failed to start, or is being replaced. */
export interface ReadyMessage {
  vendor: VendorId
  vendorLabel: string
  mcpConnected: boolean
  agentCapabilities?: AgentCapabilities
  steering?: boolean
  account?: unknown
  failed?: true
  refreshing?: true
}

/**
 * The part of `agent` that runs a conversation. No page uses `onReady`, `onAuthRequired`, `loadConversation`,
 * `resumeConversation` and `openBrowser` today; they belong to the bridge on purpose, with their handlers.
 */
export const agentChat = {
  send: request<[text: string, attachments?: ChatAttachment[], options?: ChatSendOptions], PromptRunResult>({
    from: chat,
    refusal: { error: '채팅에서 요청을 보내 주세요.' },
  }),
  steer: taskRequest<[text: string], SteerResult>(),
  cancel: taskRequest<[], void>(),
  /** null skips the card. */
  answer: taskRequest<[askId: string, response: AskResponse | null], { ok: boolean }>(),
  requestReview: request<
    [upToTurnId: string],
    { reviewId: string; error?: undefined } | { error: string; reviewId?: undefined }
  >({
    from: chat,
    refusal: { error: ASK_FROM_CHAT },
  }),
  onUpdate: event<SessionUpdate>(),
  onNotice: event<string>(),
  /** The notice with this text is no longer true. */
  onNoticeEnd: event<string>(),
  onAsk: event<{ askId: string; request: AskRequest }>(),
  onAskCancel: event<{ askId: string }>(),
  onReview: event<ReviewEvent>(),
  /** A line for the end of the running turn. */
  onTurnNote: event<string>(),
  onTurnRecorded: event<{ conversationId: string; turnId: string }>(),
  onPrefill: event<string>(),
  onReady: event<ReadyMessage>(),
  onAuthRequired: event<object>(),

  /**
   * `items` is the whole list, or its part from position `from` on: everything before that is unchanged since the last
   * save. Partial saves are allowed only after an answer with `count`, the length of the stored list.
   */
  saveConversation: taskRequest<
    [payload: { id: string; items: readonly TranscriptItem[]; from?: number }],
    { saved: boolean; count?: number }
  >(),
  listConversations: taskRequest<[], ConversationMeta[]>(),
  loadConversation: taskRequest<[id: string], ConversationRecord | null>(),
  newConversation: taskRequest<[], Result<{ id: string }>>(),
  resumeConversation: taskRequest<[id: string], Result<{ id: string }>>(),
  onRestoreConversation: event<ConversationRecord>(),
  /** The app is about to close: the page saves now, and then calls `saved`. */
  onSaveRequest: event<undefined>(),
  saved: notice<[]>({ from: chat }),
  /** The message box holds an unsent message now, or none any more. */
  draftChanged: notice<[hasDraft: boolean]>({ from: chat }),

  restart: taskRequest<[], Result>(),
  setVendor: taskRequest<
    [vendor: VendorId],
    { ok: true; vendor: VendorId } | { ok: false; error?: string; consentRequired?: true }
  >(),
  setOption: taskRequest<[vendor: VendorId, id: string, value: string | null], Result>(),
  setModel: taskRequest<[vendor: VendorId, value: string | null], Result>(),
  accountActivate: request<[vendor: string, id: string], AccountAnswer>({
    from: ['chat', 'setup'],
    refusal: { ok: false, error: '설정 또는 채팅 창에서 변경해 주세요.' },
  }),
  connect: taskRequest<[], Result>(),
  disconnect: taskRequest<[], Result>(),

  openTools: taskRequest<[], Result>(),
  claudeLogin: taskRequest<[loginId: string], Result>(),
  submitLoginCode: taskRequest<[code: string], { ok: boolean }>(),
  cancelLogin: taskRequest<[], Result>(),
  onLoginProgress: event<LoginProgress>(),
  figmaStatus: request<[], FigmaState | null>({ from: chat, refusal: null }),
  figmaLogin: request<[loginId: string], Result>({ from: chat, refusal: { ok: false, error: ASK_FROM_CHAT } }),
  cancelFigmaLogin: request<[], Result>({ from: chat, refusal: { ok: false } }),
  onFigmaLoginProgress: event<FigmaLoginProgress>(),
  onFigmaChanged: event<undefined>(),
  onFigmaRequired: event<{ vendor: VendorId; vendorLabel: string }>(),

  getTaskCards: request<[], TaskCardSet | null>({ from: chat, refusal: null }),
  queueTaskCardEvent: notice<[event: TaskCardEvent]>({ from: chat }),
  getTaskCardVisibility: request<[], boolean>({ from: chat, refusal: false }),
  onTaskCardVisibilityChanged: event<boolean>(),
  onTaskCardShopChanged: event<{ shop: string | null; shopName: string | null }>(),

  pickFiles: taskRequest<[], FileAttachment[]>(),
  /** The disk path of a dropped file; empty for a pasted picture. */
  filePath: local<[file: unknown], string>(),
  allowMedia: taskRequest<[url: string], Result<{ mime: string }>>(),
  saveMedia: request<[url: string], { ok: true; path: string } | { ok: false; canceled?: true; error?: string }>({
    from: chat,
    refusal: { ok: false, error: '저장하지 못했어요.' },
  }),
  onVideoProgress: event<VideoJobSnapshot>(),
  cancelVideoJob: taskRequest<[jobId: string], VideoJobSnapshot | null>(),

  browserContext: request<[], BrowserContext | null>({ from: chat, refusal: null }),
  selectBrowser: request<[context: BrowserContext], Result>({
    from: chat,
    refusal: { ok: false, error: '채팅에서 페이지를 선택해 주세요.' },
  }),
  onBrowserContext: event<BrowserContext | null>(),
  openBrowser: notice<[]>({ from: ['titlebar', 'chat'] }),

  resizeDrawer: notice<[phase: DragPhase]>({ from: TASK_PAGES }),
  checkUpdate: taskRequest<[], UpdateStatus>(),
}

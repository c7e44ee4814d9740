import { executedTool } from '../shared/executed-tool.js'
import { parseMcpTitle } from '../shared/transcript/tool-titles.js'
import { isMutatingTurn, type LedgerCall, type LedgerTurn } from './ledger-turn.js'

const VIDEO_TOOLS = new Set([
  'define_video_style',
  'save_video_style',
  'get_video_style',
  'list_video_styles',
  'list_video_models',
  'estimate_video_cost',
  'generate_video',
  'get_video_job',
  'list_video_jobs',
  'add_video_text',
  'list_image_models',
  'estimate_image_cost',
  'generate_image',
])

const isVideoCall = ({ title, input }: LedgerCall) =>
  VIDEO_TOOLS.has(executedTool(title, input) ?? parseMcpTitle(title)?.name ?? title)

/** The user approves the scenes and the costs of these on separate cards. */
const isVideoTurn = ({ answer, calls }: LedgerTurn) => answer.includes('```video-card') || calls.some(isVideoCall)

export const shouldAutoReview = (turn: LedgerTurn, { autoReview }: { autoReview: boolean }) =>
  autoReview && isMutatingTurn(turn) && !isVideoTurn(turn)

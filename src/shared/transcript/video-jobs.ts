import { executedTool } from '../executed-tool.js'
import { fieldsOf } from '../read-value.js'
import type { TranscriptToolCall, VideoJobState } from '../transcript.js'
import { parseMcpTitle, SHOP_SERVER } from './tool-titles.js'

/** Other tools of the shop number their jobs too; only these report video jobs. */
const VIDEO_TOOLS = new Set([
  'generate_video',
  'get_video_job',
  'list_video_jobs',
  'add_video_text',
  'edit_video',
  'revise_video',
])
const FIELDS = [
  'status',
  'quoteWon',
  'chargedWon',
  'videoUrl',
  'elapsedS',
  'error',
  'title',
  'model',
  'durationS',
  'resolution',
  'aspectRatio',
  'generateAudio',
  'referenceImageCount',
  'textVideoUrl',
  'version',
]
const ADDRESSES = new Set(['videoUrl', 'textVideoUrl'])
const MAX_TEXT = 2_000
const MAX_VIDEO_JOBS = 50

const isText = (value: unknown): value is string => typeof value === 'string'

/**
 * The tool's name when a call is the shop's own; null for one of another server; undefined when it can't be determined.
 */
function shopToolOf(title: unknown, name: unknown, input: unknown): string | null | undefined {
  const { server, tool } = fieldsOf(input)
  if (isText(server) && isText(tool)) return server === SHOP_SERVER ? tool : null
  for (const text of [name, title]) {
    if (!isText(text)) continue
    const named = parseMcpTitle(text)
    if (named) return named.server === SHOP_SERVER ? named.name : null
  }
  return undefined
}

function isVideoCall({ wrenfieldTool, rawInput }: TranscriptToolCall): boolean {
  return VIDEO_TOOLS.has(executedTool(wrenfieldTool ?? '', rawInput) ?? wrenfieldTool ?? '')
}

const isKept = (value: unknown): value is string | number | boolean | null =>
  value === null || ['number', 'boolean'].includes(typeof value) || (isText(value) && value.length <= MAX_TEXT)

function jobState(value: unknown): VideoJobState[] {
  const job = fieldsOf(value)
  if (!Number.isInteger(job.jobId) || Number(job.jobId) <= 0) return []
  const state: VideoJobState = { jobId: Number(job.jobId) }
  for (const field of FIELDS) {
    if (!(field in job)) continue
    let detail = job[field]
    if (field === 'model' && typeof detail === 'object' && detail) detail = fieldsOf(detail).label
    if (ADDRESSES.has(field) && isText(detail) && !detail.startsWith('https://')) detail = null
    if (isKept(detail)) state[field] = detail
  }
  return [state]
}

const jobStates = (jobs: unknown): VideoJobState[] =>
  Array.isArray(jobs) ? jobs.slice(-MAX_VIDEO_JOBS).flatMap(jobState) : []

/** Holds the latest state of each video job that a conversation's tool results have reported. */
export function createVideoJobs() {
  const table = new Map<string, Omit<VideoJobState, 'jobId'>>()
  let changed = new Set<string>()

  function remember(states: readonly VideoJobState[]) {
    for (const { jobId, ...state } of states) {
      const number = String(jobId)
      // Moved to the end: the job with the oldest report is the first to be dropped.
      table.delete(number)
      table.set(number, state)
      for (const oldest of table.keys()) {
        if (table.size > MAX_VIDEO_JOBS) table.delete(oldest)
        else break
      }
      changed.add(number)
    }
  }

  return {
    /** Restores the states from a stored call. */
    restore(call: TranscriptToolCall) {
      remember(jobStates(call.videoJobs))
      changed.clear()
    },

    /** Records the shop tool that a call runs, and the states in a finished result. */
    record(
      call: TranscriptToolCall,
      update: { title?: unknown; name?: unknown; status?: unknown; rawOutput?: unknown },
    ) {
      const tool = shopToolOf(update.title, update.name, call.rawInput)
      if (tool) call.wrenfieldTool = tool
      if (update.status !== 'completed' || !isVideoCall(call)) return
      const { job, jobs } = fieldsOf(fieldsOf(update.rawOutput).structuredContent)
      const states = jobStates(typeof job === 'object' && job ? [job] : jobs)
      if (states.length === 0) return
      call.videoJobs = states
      remember(states)
    },

    /** States by job number. */
    states: () => Object.fromEntries([...table].map(([number, state]) => [number, { ...state }])),

    /** Numbers of the jobs that have changed since the last call. */
    takeChanges() {
      const numbers = [...changed]
      changed = new Set()
      return numbers
    },
  }
}

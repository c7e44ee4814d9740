import { isReadOnlyTool } from '../../review/review-policy.js'
import { createTranscript } from '../../shared/transcript/transcript-model.js'
import { isOpenCall } from '../../shared/transcript/turn-activity.js'
import type { TranscriptItem } from '../../shared/transcript.js'

const CUT_OFF = '앱이 꺼져서 여기서 끊겼어요.'
const MAY_BE_DONE = '처리됐을 수 있으니 결과를 먼저 확인해 주세요.'

/**
 * Adds a line below a stored turn that the end of the app has cut off. A call without its result may have been carried out
 * all the same: `reminder` says so to the agent, before the next request.
 */
export function closeCutOffTurn(stored: readonly TranscriptItem[]): {
  items: readonly TranscriptItem[]
  reminder: string
} {
  if (!stored.some((item) => item?.kind === 'user' && item.running)) return { items: stored, reminder: '' }
  const transcript = createTranscript(stored)
  const request = transcript.closeTurn()
  const turn = transcript.items.slice(request ? transcript.items.indexOf(request) : 0)
  const open = turn
    .flatMap((item) => (item.kind === 'tools' ? item.calls.filter(isOpenCall) : []))
    .filter(({ toolName, title, toolKind }) => !isReadOnlyTool(toolName || title, toolKind))
  const note = transcript.addNote(open.length > 0 ? `${CUT_OFF} ${MAY_BE_DONE}` : CUT_OFF)
  const calls = open.map(({ title }) => title).join(', ')
  return {
    items: transcript.items,
    reminder: `[지난 요청: ${note.text}${calls && ` 결과를 받지 못한 도구: ${calls}`}]`,
  }
}

import type { AskRequest, AskResponse } from '../shared/sessions.js'

const QUESTION_ID = 'permission'
const ALLOW = '허용'

/** What draws nothing, or reorders what stands beside it. Emoji are put together with some of it. */
const UNSEEN =
  /(?!\u200d\p{Extended_Pictographic}|(?<=\p{Emoji})\ufe0f|[ \t\n])[\p{C}\p{Z}\p{Default_Ignorable_Code_Point}\u2800\u302a\u302b\ufffc]/gu
const codeOf = (mark: string) => `⟨U+${mark.codePointAt(0)!.toString(16).toUpperCase()}⟩`

/** The rows that a card shows at once, and the letters of a row. */
const ROWS = 12
const ROW = 40
/** Korean letters and their like are as wide as two others. */
const WIDE = /[\u2e80-\ud7ff\uf900-\uffff]/g

/** Otherwise a text could make the card show something other than what will happen. */
export function plainly(text: string): string {
  const lines = text.replaceAll('\r\n', '\n').replace(UNSEEN, codeOf).split('\n')
  const shown: string[] = []
  for (let at = 0, next = 0; at < lines.length; at = next) {
    while (next < lines.length && lines[next]!.trim() === lines[at]!.trim()) next++
    const same = next - at - 1
    shown.push(...(same > 1 ? [lines[at]!, `⟨같은 줄 ${same}개 더⟩`] : lines.slice(at, next)))
  }
  const rows = shown.reduce((sum, line) => sum + Math.max(1, Math.ceil(line.replace(WIDE, '  ').length / ROW)), 0)
  if (rows > ROWS) shown.unshift(`⟨모두 ${shown.length}줄이에요. 끝까지 내려서 확인해 주세요.⟩`)
  return shown.join('\n')
}

export type AskUser = (request: AskRequest) => Promise<AskResponse | null>

/** Shows what the agent wants to do, whole. Resolves with true only when the user allows it. */
export async function askPermission(askUser: AskUser | undefined, question: string, subject: string): Promise<boolean> {
  const request: AskRequest = {
    kind: 'question',
    questions: [
      {
        id: QUESTION_ID,
        header: '권한 확인',
        question,
        command: plainly(subject),
        options: [
          { label: ALLOW, description: '이번 한 번 실행해요' },
          { label: '거부', description: '실행하지 않아요' },
        ],
        multiSelect: false,
        allowOther: false,
        secret: false,
      },
    ],
  }
  const answer = await askUser?.(request).catch(() => null)
  return Boolean(answer && 'answers' in answer && answer.answers[QUESTION_ID]?.[0] === ALLOW)
}

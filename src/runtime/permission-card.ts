import type { AskRequest, AskResponse } from '../shared/sessions.js'

const QUESTION_ID = 'permission'
const ALLOW = '허용'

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
        command: subject,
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

import type { FigmaState } from '../../../shared/diagnosis.js'
import type { TaskCard } from '../../../shared/task-cards.js'
import { icon } from '../../shared/icons.js'

export interface ShownCard
  extends Pick<TaskCard, 'id' | 'category' | 'emoji' | 'title' | 'detail' | 'promptTemplate' | 'reason'> {
  /** Created by the page: its events are not sent to the server. */
  local?: true
  /** Drawn in place of the emoji. */
  icon?: 'i-figma'
  /** Its button starts a login. */
  connect?: boolean
}

const REASONS: Partial<Record<FigmaState['status'], string>> = {
  connected: '✓ 피그마 연결됨',
  pending: '피그마 연결 확인 중…',
  'needs-auth': '피그마 연결이 필요해요 · 한 번만 로그인하면 돼요',
}

/** Null while the agent can't reach Figma, or hasn't said yet whether it can. */
export function figmaTaskCard(state: FigmaState | null): ShownCard | null {
  const reason = state && REASONS[state.status]
  if (!reason) return null
  return {
    id: 'connector-figma',
    local: true,
    category: '디자인',
    emoji: '🎨',
    icon: 'i-figma',
    title: '피그마 디자인, 링크만 주시면 보고 고쳐 드릴게요.',
    reason,
    detail: '피그마 파일을 읽어 배너·상세페이지를 만들거나 고쳐요. 작업 중인 파일은 업무 브라우저에 함께 띄워요.',
    promptTemplate: '이 피그마 파일을 보고 작업해 줘: ',
    connect: state.status === 'needs-auth',
  }
}

export function figmaLogo() {
  const logo = icon('figma')
  logo.classList.add('figma-logo')
  return logo
}

/*
 * Turns task counts and update status into the words and flags that the title bar shows. The
 * functions keep no state and touch no page, so tests can call them directly.
 */
import type { AppState, UpdateStatus } from '../../shared/app-state.js'
import { activityText, type TaskView } from '../../shared/tasks.js'

export interface Activity {
  running: number
  attention: number
  text: string
}

/** Describes the activity of all tasks or, before the task list has arrived, of the current one. */
export function describeActivity(
  tasks: Pick<TaskView, 'runningCount' | 'attentionCount'> | null,
  turn: AppState['turn'] | undefined,
): Activity {
  if (!tasks) {
    const [running, attention] = [turn?.running ? 1 : 0, turn?.unseen ? 1 : 0]
    // Attention outranks running in the text, though both counts are returned: a turn that is
    // running and unseen gives 1 and 1, with the text for a finished task.
    return { running, attention, text: attention ? '작업이 끝났어요' : running ? '실행 중' : '' }
  }
  const { runningCount: running, attentionCount: attention } = tasks
  return { running, attention, text: activityText(tasks) }
}

export function agentButtonTitle(activity: Activity, open: boolean, shortcut: string): string {
  // An empty text also drops the separator, so the title then starts with the panel's name.
  return `${activity.text && `${activity.text} · `}에이전트 패널 ${open ? '닫기' : '열기'} (${shortcut})`
}

/**
 * The phase is tested before the error, so an error's text shows only outside the four phases
 * named here. A missing percent counts as 0.
 */
const updateText = ({ phase, percent, version, error, store }: UpdateStatus) => {
  if (phase === 'downloading') return `내려받는 중 ${percent ?? 0}%`
  if (phase === 'confirming') return '설치 확인 중…'
  if (phase === 'installing') return '다시 시작하는 중…'
  if (phase === 'ready') return `설치 · 새 버전 ${version}`
  if (error) return '업데이트 실패 · 다시 시도'
  return store ? `Store에서 업데이트 · ${version}` : `업데이트 · 새 버전 ${version}`
}

const updateTitle = ({ phase, error, store }: UpdateStatus) => {
  // Here the error comes first, whatever the phase.
  if (error) return error
  if (phase === 'ready') return '설치하면 앱이 다시 시작돼요'
  return store ? 'Microsoft Store를 열어 업데이트해요' : '새 버전을 내려받아요'
}

/** The update button for the current state; null when there is nothing to install. */
export function describeUpdate(update: UpdateStatus | null | undefined) {
  if (!update?.available) return null
  return {
    text: updateText(update),
    title: updateTitle(update),
    failed: Boolean(update.error),
    busy: update.phase === 'downloading' || update.phase === 'confirming' || update.phase === 'installing',
  }
}

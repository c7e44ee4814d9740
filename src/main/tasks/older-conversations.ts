import type { Services } from '../../runtime/services.js'
import type { TaskRegistry } from './task-registry.js'

/**
 * Completes the task list once the first task is open. Damaged conversations are missing there, which would look like a
 * deletion: the first task explains it.
 */
export async function listOlderConversations(
  { conversations }: Pick<Services, 'conversations'>,
  tasks: Pick<TaskRegistry, 'activeRuntime' | 'scheduleTaskState'>,
) {
  const damaged = await conversations.readOlder()
  tasks.scheduleTaskState()
  if (damaged === 0) return
  tasks.activeRuntime?.sendToChat('agent.onNotice', `대화 ${damaged}개를 읽지 못했어요. 파일은 그대로 있어요.`)
}

import type { UpdateStatus } from '../../shared/app-state.js'
import type { UpdateController } from '../../updates/auto-update.js'
import type { UpdatesFeature } from './task-features.js'
import type { TaskParts } from './task-parts.js'

export interface AppUpdates extends Pick<UpdateController, 'check' | 'install'> {
  /** Null before the first status event. */
  lastStatus(): UpdateStatus | null
  /** A task's chat page has loaded for the first time. */
  chatLoaded(): void
}

/** Shows the app's update status in a task, and handles the update buttons of its pages. */
export function addUpdates(
  { task, requests, chat }: Pick<TaskParts, 'task' | 'requests' | 'chat'>,
  updates: AppUpdates,
): UpdatesFeature {
  const setUpdate = (update: UpdateStatus) => task.state.set({ update })
  const known = updates.lastStatus()
  if (known) setUpdate(known)

  requests.handle('agent.checkUpdate', () => updates.check())
  requests.handle('agent.installUpdate', () => updates.install())
  chat.page.on('did-finish-load', function loaded() {
    chat.page.removeListener('did-finish-load', loaded)
    updates.chatLoaded()
  })

  return { setUpdate }
}

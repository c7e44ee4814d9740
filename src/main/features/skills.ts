import { join } from 'node:path'
import { createSkillSync } from '../../hub/skill-sync.js'
import { workspaceFolder } from '../../product/agent-workspace.js'
import type { Services } from '../../runtime/services.js'
import type { Diagnostics } from '../../setup/diagnostics/diagnostics.js'
import type { TaskRegistry } from '../tasks/task-registry.js'

/** Creates the app's one skill sync, since tasks share its files. It uses the active task's hub client. */
export function openSkills(
  { shell, userDataDir, conversations }: Pick<Services, 'shell' | 'userDataDir' | 'conversations'>,
  tasks: Pick<TaskRegistry, 'activeRuntime' | 'runtimes'>,
  diagnostics: Pick<Diagnostics, 'isPrivateConversation' | 'record'>,
) {
  const hubs = () =>
    [tasks.activeRuntime, ...tasks.runtimes].flatMap((task) =>
      task?.features && !task.closed ? task.features.hub : [],
    )
  function server() {
    const [hub] = hubs()
    if (!hub) throw Object.assign(new Error('열린 작업이 없어요'), { code: 'offline' })
    return hub.server
  }
  const skills = createSkillSync({
    hub: { listSkills: (id) => server().listSkills(id), reviewSkills: (body) => server().reviewSkills(body) },
    conversations,
    workspace: workspaceFolder(userDataDir),
    stateFile: join(userDataDir, 'skill-review-state.json'),
    getTenantId: () =>
      hubs()
        .map((hub) => hub.shownTenant())
        .find(Boolean) ?? '',
    isPrivate: diagnostics.isPrivateConversation,
    log: diagnostics.record,
  })
  shell.app.on('before-quit', skills.stop)
  return skills
}

import { createErrorReporter } from '../../base/failures.js'
import type { Services } from '../../runtime/services.js'
import { createDiagnostics } from '../../setup/diagnostics/diagnostics.js'
import { shopCookie } from '../shop-cookie.js'
import type { TaskRegistry } from '../tasks/task-registry.js'

/** Starts the app's one recorder, passes it all unhandled errors, and stops it when the app quits. */
export function openDiagnostics(
  {
    shell,
    window,
    config,
    userDataDir,
    conversations,
  }: Pick<Services, 'shell' | 'window' | 'config' | 'userDataDir' | 'conversations'>,
  tasks: TaskRegistry,
) {
  const diagnostics = createDiagnostics({
    userDataDir,
    appVersion: shell.app.getVersion(),
    wrenfieldUrl: config.wrenfieldUrl,
    getCookie: (conversationId) => shopCookie({ shell, config }, tasks, conversationId),
    getTranscript: (id) => conversations.load(id)?.items ?? [],
  })
  diagnostics.start().catch((error) => console.warn('[diagnostics] 시작 실패:', error.message))
  // Before the tasks close, so that a running turn is recorded as cut off by the quit and not as failed.
  const stop = () => void diagnostics.stop().catch(() => {})
  window.on('closed', stop)

  const reportMainError = createErrorReporter(diagnostics.recordUrgent)
  process.on('unhandledRejection', (reason) => {
    console.warn('[main] 처리 안 된 오류:', reason)
    reportMainError('unhandledRejection', reason)
  })
  process.on('uncaughtExceptionMonitor', (error) => reportMainError('uncaughtException', error))
  shell.app.on('child-process-gone', (_event, { type, reason, exitCode, name }) =>
    diagnostics.recordUrgent('process.gone', { type, reason, exitCode, name: name ?? null }),
  )
  return diagnostics
}

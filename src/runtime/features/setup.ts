/*
 * Ties one task to the setup window and the agent programs, which the whole app shares. Window
 * events are therefore sent only for the task that owns it, and onboarding is opened only by the
 * active one. Session starts are refused while onboarding is open to completion, and failed or
 * newer executables are handled according to the state of the task's session.
 */
import type { Accounts } from '../../accounts/accounts.js'
import { mentionsFigma } from '../../sessions/figma-mcp.js'
import { maskSecrets } from '../../sessions/mask-secrets.js'
import type { AgentLogins } from '../../setup/agent-logins.js'
import type { ManagedExecutables } from '../../setup/managed-executables.js'
import { classifyStartError } from '../../setup/start-failures.js'
import { messageOf } from '../../shared/message-of.js'
import type { Services } from '../services.js'
import { handleAgentChecks } from '../setup/agent-checks.js'
import { handleLoginRequests } from '../setup/agent-login-requests.js'
import { createFigma } from '../setup/figma.js'
import { createOnboarding } from '../setup/onboarding.js'
import type { SetupWindow } from '../setup/setup-window.js'
import { createShopConnection } from '../setup/shop-connection.js'
import type { SetupFeature } from './task-features.js'
import type { TaskParts } from './task-parts.js'

/** What setup needs once per app. */
export interface AppSetup {
  window: SetupWindow
  accounts: Accounts
  logins: AgentLogins
  runtimes: Pick<ManagedExecutables, 'quarantine'>
}

/** Connects a task with the setup window, and blocks its session until onboarding is completed. */
export function addSetup(
  services: Pick<Services, 'shell' | 'onboarding' | 'createSession'>,
  parts: TaskParts,
  { window, accounts, logins, runtimes }: AppSetup,
): SetupFeature {
  const { task, runtime, tasks, requests, shop, sessions, conversation } = parts
  const figma = createFigma(services, parts, window)

  handleAgentChecks(services, parts, accounts)
  handleLoginRequests(parts, { logins, window })
  requests.handle('agent.openSettings', (_event, section) => {
    // The section comes from the page: 'voice' and 'agents' are passed on, and with any other
    // value the settings open without a section.
    window.open('settings', section === 'voice' || section === 'agents' ? section : undefined)
    return { ok: true }
  })
  requests.handle('agent.openTools', () => {
    window.open('settings', 'wrenfield-tools')
    return { ok: true }
  })

  return {
    ...createOnboarding(services, parts, window),
    ...createShopConnection(parts, window),
    openSetup: window.open,
    appState: task.state.get,
    broadcast(name, ...payload) {
      if (window.isOwner(runtime)) window.send(name, ...payload)
    },
    taskStarted() {
      if (task.closed || services.onboarding.isCompleted()) return
      // A task in the background doesn't open the window, but its shop state is still refreshed
      // below.
      if (tasks.isActive(runtime)) window.open('onboarding')
      void shop.link.refreshWrenfieldState()
    },
    startRefusal() {
      if (services.onboarding.isCompleted()) return null
      task.state.set({ onboardingCompleted: false })
      task.activity.ready()
      // Idle rather than an error, as nothing has failed: the start is merely held back until
      // onboarding is completed.
      return { status: 'idle' }
    },
    beginTurn({ text }) {
      if (mentionsFigma(text)) void figma.checkFigmaConnection()
    },

    quarantine({ opts, executable }, error) {
      // A missing login isn't the executable's fault. Setting the program aside wouldn't help, and
      // false means that no retry follows.
      if (classifyStartError(error) === 'login_required') return false
      // The reason is handed on with the quarantine, so a private session gives a fixed text
      // instead of the error's words, and other sessions have their secrets masked.
      const words = opts.privateDiagnostics ? '세션 시작 오류' : maskSecrets(messageOf(error))
      return runtimes.quarantine(opts.vendor, executable, `로 세션을 못 열어 빼 두고 다시 열어요: ${words}`)
    },
    versionInUse(vendor) {
      const session = sessions.newest
      // Null as well when there is no session yet, or when its executable isn't marked ok.
      return session?.opts.vendor === vendor && session.executable?.ok ? session.executable.version : null
    },
    applyAgentRuntime(vendor, version) {
      const { vendor: current, vendorLabel, turn } = task.state.get()
      const session = sessions.current
      // The task may already have moved to another vendor while its old session remains, so both
      // must match. This also returns when there is no session, which the lines below rely on.
      if (current !== vendor || session?.opts.vendor !== vendor) return
      // A restart would drop what the session holds, so any sign of use prevents it. A fresh
      // session without a prompt or anything to resume is restarted at once; after its first
      // prompt the user only gets the notice.
      const isUsed = turn.running || session.prompted || session.resumed || conversation.hasResumeContext()
      if (isUsed) task.notice(`${vendorLabel} 최신 버전(${version})을 받았어요. 새 대화부터 최신 모델이 보여요.`)
      else void sessions.startSession()
    },
  }
}

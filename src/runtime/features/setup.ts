import type { Services } from '../services.js'
import { createOnboarding } from '../setup/onboarding.js'
import type { SetupWindow } from '../setup/setup-host.js'
import { createShopConnection } from '../setup/shop-connection.js'
import type { SetupFeature } from './task-features.js'
import type { TaskParts } from './task-parts.js'

/** Connects a task with the setup window, and holds its session back until onboarding is completed. */
export function addSetup(
  services: Pick<Services, 'onboarding'>,
  parts: TaskParts,
  { window }: { window: SetupWindow },
): SetupFeature {
  const { task, runtime, tasks, requests, shop } = parts
  const openSetup: SetupFeature['openSetup'] = (mode, section) => window.open(runtime, mode, section)

  requests.handle('agent.openSettings', (_event, section) => {
    openSetup('settings', section === 'voice' ? section : undefined)
    return { ok: true }
  })
  requests.handle('agent.openTools', () => {
    openSetup('settings', 'wrenfield-tools')
    return { ok: true }
  })

  return {
    ...createOnboarding(services, parts, window),
    ...createShopConnection(parts, window),
    openSetup,
    appState: task.state.get,
    broadcast(name, ...payload) {
      if (window.isOwner(runtime)) window.send(name, ...payload)
    },
    taskStarted() {
      if (task.closed || services.onboarding.isCompleted()) return
      if (tasks.isActive(runtime)) openSetup('onboarding')
      void shop.link.check()
    },
    startRefusal() {
      if (services.onboarding.isCompleted()) return null
      task.state.set({ onboardingCompleted: false })
      task.activity.ready()
      return { status: 'idle' }
    },
    quarantine: () => false,
    beginTurn() {},
  }
}

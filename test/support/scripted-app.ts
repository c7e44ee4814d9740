import { loadConfig } from '../../src/main/config.js'
import { startApp } from '../../src/main/start-app.js'
import type { AppState } from '../../src/shared/app-state.js'
import type { createFakeShell, FakePage } from './fake-shell.js'
import { type AgentScript, createScriptedAgent } from './scripted-agent.js'

/** No server listens there. */
const NOWHERE = 'http://127.0.0.1:9'

type Effects = NonNullable<Parameters<typeof startApp>[2]>
interface AppOptions extends Pick<Effects, 'accountEffects' | 'computerPlatform'> {
  script?: AgentScript
  shopUrl?: string
  builtFolder?: string
}

// Each app adds listeners for unhandled errors.
process.setMaxListeners(50)

export const stateOf = (page: FakePage) => page.received('agent.onState').at(-1) as AppState

/** Starts the app on a desktop without a screen. The test plays its agents and its pages. */
export async function startScriptedApp(
  desktop: ReturnType<typeof createFakeShell>,
  { script, shopUrl = NOWHERE, builtFolder = '/built', accountEffects, ...effects }: AppOptions = {},
) {
  const agents = createScriptedAgent(script)
  Object.assign(agents.accountEffects, accountEffects)
  const config = loadConfig('/', { WRENFIELD_URL: shopUrl, TALVERN_URL: NOWHERE })
  await startApp(desktop.shell, { config, builtFolder, isSignalled: () => true }, { ...agents, ...effects })

  /** The app's own pages with this name, the newest last. */
  const pages = (name: string) =>
    desktop.windows
      .flatMap(({ views }) => views.map(({ webContents }) => webContents))
      .filter((page) => page.getURL().includes(`/renderer/${name}/`))
  /** The chat page of the newest task, loaded. */
  function newestChat() {
    const chat = pages('chat').at(-1)!
    chat.emit('did-finish-load')
    return chat
  }
  return { ...desktop, agents, pages, newestChat }
}

import { mkdirSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { fileIdentity } from '../../base/change-file.js'
import { buildCliEnv } from '../../sessions/child-environment.js'
import { findVendorBinary } from '../../sessions/executables/vendor-binary.js'
import { messageOf } from '../../shared/message-of.js'
import { type AgentAccounts, DEFAULT_ACCOUNT } from '../agent-accounts.js'
import { ensureCodexAuthLink } from './codex-auth-link.js'
import { syncInstalledCodexMcp } from './codex-mcp-sync.js'

type AppEnvironment = Record<string, string | undefined>

/**
 * Within its sandbox Codex runs nearly everything unasked, also what deletes new files for good. The rest that a project
 * asks about fails there: Codex requests approval once it wants to leave the sandbox, and a rule would add a second card.
 */
const RULES = 'prefix_rule(pattern=["git", "clean"], decision="prompt")\n'

/** Runs the settings sync with the Codex executable that a session in this profile would use. */
export async function syncCodexProfile(home: string, personalHome: string, environment: AppEnvironment) {
  const checkEnv = buildCliEnv('codex', { WRENFIELD_CODEX_HOME: home }, environment)
  const binary = await findVendorBinary('codex', { env: environment, checkEnv })
  if (!binary.ok) throw new Error('내장 Codex를 찾지 못했어요.')
  await syncInstalledCodexMcp(binary.command, checkEnv, personalHome)
}

/** Prepares the active Codex profile: its folder, the personal login and the personal MCP servers. */
export function createCodexProfiles(
  store: AgentAccounts,
  effects: { environment: AppEnvironment; homeDir: string; syncProfile: typeof syncCodexProfile },
) {
  const { environment, homeDir, syncProfile } = effects
  const personalHome = resolve(environment.CODEX_HOME || join(homeDir, '.codex'))
  /** By profile: the identity of both settings files after its last sync. */
  const synced = new Map<string, string>()
  let lastSync: Promise<unknown> = Promise.resolve()

  const error = () => store.state().codex.error ?? null
  const activeId = () => store.state().codex.activeId
  const home = (id?: string) => store.home('codex', id)
  const settingsIn = (folder: string) => fileIdentity(join(folder, 'config.toml'))

  function linkCodexAuth() {
    if (activeId() !== DEFAULT_ACCOUNT) return
    try {
      ensureCodexAuthLink({ appHome: home(), personalHome })
    } catch (failure) {
      console.warn('[codex] 개인 로그인 재사용 실패:', messageOf(failure))
    }
  }

  return {
    personalHome,
    /** Returns why the account list can't be read; no Codex may run then. */
    error,
    activeId,
    /** Returns the home of the active account, or of the given one. Throws while the list is damaged. */
    home,
    /** Does nothing unless the default account is active. Never fails. */
    linkCodexAuth,

    /** Makes every Codex that the app starts from now on use the active profile. */
    applyActiveProfile() {
      if (error()) return void delete environment.WRENFIELD_CODEX_HOME
      environment.WRENFIELD_CODEX_HOME = home()
      try {
        const rules = join(home(), 'rules')
        mkdirSync(rules, { recursive: true, mode: 0o700 })
        writeFileSync(join(rules, 'wrenfield.rules'), RULES)
      } catch (failure) {
        console.warn('[codex] 프로필 폴더를 만들지 못했어요:', messageOf(failure))
      }
      linkCodexAuth()
    },

    /**
     * Rejects with a message for the user. Syncs run one after the other, and only when a settings file has changed.
     */
    async syncCodexMcp(): Promise<void> {
      const profile = home()
      const sync = lastSync.then(async () => {
        const personal = settingsIn(personalHome)
        if (synced.get(profile) === `${personal} ${settingsIn(profile)}`) return
        await syncProfile(profile, personalHome, environment)
        synced.set(profile, `${personal} ${settingsIn(profile)}`)
      })
      lastSync = Promise.allSettled([sync])
      await sync
    },
  }
}

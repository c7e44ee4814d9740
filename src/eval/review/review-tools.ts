import { existsSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { defaultUserDataDir } from '../../base/user-data-dir.js'
import { makeOpencodeConfig } from '../../drivers/opencode/opencode-config.js'
import type { ReviewVendor } from '../../review/review-policy.js'
import type { ReviewAccount } from '../../review/review-session.js'
import { maskSecrets } from '../../sessions/mask-secrets.js'
import { messageOf } from '../../shared/message-of.js'

/** The value of `--name value` or `--name=value`, whichever comes first. */
export function optionOf(values: readonly string[], name: string): string | undefined {
  const index = values.findIndex((value) => value === name || value.startsWith(`${name}=`))
  return values[index] === name ? values[index + 1] : values[index]?.slice(name.length + 1)
}

/** What the tools print ends up in tickets and chats: short keys and mail addresses are masked, too. */
export const maskMessage = (value: unknown) =>
  maskSecrets(messageOf(value))
    .replace(/\b(sk-|oc_)[\w-]{8,}/g, '$1***')
    .replace(/[\w.%+-]+@[A-Za-z\d.-]+\.[A-Za-z]{2,}/g, '***@***')

/** Finds the login that the app would use for a vendor, without the desktop shell. */
export function prepareVendorEnv(
  vendor: ReviewVendor,
  temporaryFolder: string,
): { ok: true; account: ReviewAccount } | { ok: false; reason: string } {
  const { env } = process
  const userDataDir = defaultUserDataDir(env)
  if (vendor === 'claude') return { ok: true, account: {} }
  if (vendor === 'codex') {
    const login = [env.CODEX_HOME, join(userDataDir, 'codex'), join(homedir(), '.codex')]
      .flatMap((home) => (home ? join(home, 'auth.json') : []))
      .find((path) => existsSync(path) && statSync(path).isFile())
    if (!login) return { ok: false, reason: 'Codex auth.json을 찾지 못했어요.' }
    return { ok: true, account: { codex: { home: join(temporaryFolder, 'codex-home'), login } } }
  }
  const store = makeOpencodeConfig(userDataDir)
  const { activeId, binPath } = store.state()
  if (!activeId && !existsSync(join(homedir(), '.local/share/opencode/auth.json'))) {
    return { ok: false, reason: 'OpenCode 계정을 찾지 못했어요.' }
  }
  return { ok: true, account: { env: store.env(), binPath: env.OPENCODE_BIN || binPath, opencodeAccountId: activeId } }
}

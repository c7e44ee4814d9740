// Signs the development copy of Electron with the developer's identity. With an ad-hoc signature, which changes at
// every install, the keychain would ask for the password at each access.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '../src/shared/message-of.js'
import { APP_ROOT, createRun } from './tooling.js'

/** Chooses only when the listing of `security find-identity` leaves no doubt. */
export function pickIdentity(listing: string) {
  const matches = listing.matchAll(/([0-9A-F]{40}) "(Developer ID Application: [^"]*)"/g)
  const identities = [...new Map([...matches].map(([, hash, name]) => [hash!, name!]))]
  const [hash = null, name = null] = identities.length === 1 ? identities[0]! : []
  return { hash, name, found: identities.map(([hash, name]) => `${name} (${hash.slice(0, 8)})`) }
}

export async function main() {
  const electron = join(APP_ROOT, 'node_modules/electron')
  if (process.platform !== 'darwin' || !existsSync(electron)) return
  const run = createRun({ timeoutMs: 300_000 })
  const say = (text: string) => console.log(`[sign-dev-shell] ${text}`)
  const warn = (text: string) => console.warn(`[sign-dev-shell] ${text}`)
  try {
    const { hash, name, found } = pickIdentity(await run('security', ['find-identity', '-v', '-p', 'codesigning']))
    if (!found.length) return say('Developer ID Application 인증서가 없어 건너뛰어요')
    if (!hash)
      return warn(`건너뜀: Developer ID Application 인증서가 여러 개예요. 옛 것을 지우세요 — ${found.join(', ')}`)
    await run(process.execPath, [join(electron, 'install.js')])
    // The hardened runtime would refuse unsigned native modules, and a timestamp needs the network.
    await run('codesign', [
      '--force',
      '--deep',
      '--timestamp=none',
      '--sign',
      hash,
      join(electron, 'dist/Electron.app'),
    ])
    say(`서명 완료: ${name}`)
  } catch (error) {
    warn(`서명 실패, 건너뜀: ${messageOf(error)}`)
    warn('다시 하려면: node scripts/run.mjs sign-dev-shell')
  }
}

/*
 * Lends signing credentials to a piece of work and takes them back afterwards. The secrets are
 * read first, the certificate is imported into a new keychain with a random password, and that
 * keychain is put in front of the user's search list. The work then gets an environment and a
 * masking function. Whether it succeeds, throws or the process exits, the old search list is
 * restored and the keychain deleted. The two secret files stay in the caller's temporary folder,
 * which the caller must remove.
 */
import { spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { messageOf } from '../src/shared/message-of.js'
import { readSecret } from './dist-mac.js'
import { pickIdentity } from './sign-dev-shell.js'
import { ensure, type ReleaseSettings, type Run } from './tooling.js'

export interface Signing {
  /** What the builds sign and notarise with. */
  env: NodeJS.ProcessEnv
  /** Removes the secrets from what a program printed. */
  mask(text: string): string
}

/** Fetches the signing secrets once for all builds, into a temporary keychain that lasts as long as `work`. */
export async function withSigning(
  { run, env, temporary, settings }: { run: Run; env: NodeJS.ProcessEnv; temporary: string; settings: ReleaseSettings },
  work: (signing: Signing) => Promise<void>,
) {
  const read = (name: string, ...extra: string[]) => readSecret(name, extra, { run, project: settings.cloudProject })
  const certificate = join(temporary, 'signing.p12')
  const notaryKey = join(temporary, 'AuthKey.p8')
  await read(settings.certificateSecret, `--out-file=${certificate}`)
  await read(settings.notaryKeySecret, `--out-file=${notaryKey}`)
  const certificatePassword = await read(settings.certificatePasswordSecret)
  const keyId = await read(settings.notaryKeyIdSecret)
  const issuer = await read(settings.notaryIssuerSecret)

  const keychain = join(temporary, 'signing.keychain-db')
  const password = randomBytes(24).toString('hex')
  // An empty secret must be left out: replaceAll with an empty text would put *** between all
  // characters.
  const secrets = [certificatePassword, keyId, issuer, password].filter(Boolean)
  const mask = (text: string) => secrets.reduce((masked, secret) => masked.replaceAll(secret, '***'), text)
  const security = (...values: string[]) =>
    run('security', values).catch((error) => {
      // A failed command's message can repeat its arguments, passwords included, so it is masked
      // before it travels on. The exit status is kept for callers.
      throw Object.assign(new Error(mask(messageOf(error))), { exitStatus: error.exitStatus })
    })

  const searchList = ['list-keychains', '-d', 'user']
  // The paths are printed in quotes, one to a line, so a path with a space stays whole.
  const remembered = [...(await security(...searchList)).matchAll(/"(.+)"/g)].map(([, path]) => path!)
  // Synchronous, since it also runs when the process exits.
  function restore() {
    spawnSync('security', [...searchList, '-s', ...remembered], { env, stdio: 'ignore' })
    spawnSync('security', ['delete-keychain', keychain], { env, stdio: 'ignore' })
  }
  // Registered before the keychain exists, so that an exit during any later step also cleans up.
  process.once('exit', restore)
  try {
    await security('create-keychain', '-p', password, keychain)
    // Without options this removes the automatic lock, which could otherwise strike during a long
    // build.
    await security('set-keychain-settings', keychain)
    await security('unlock-keychain', '-p', password, keychain)
    const trusted = ['-T', '/usr/bin/codesign', '-T', '/usr/bin/productbuild']
    await security('import', certificate, '-k', keychain, '-P', certificatePassword, ...trusted)
    // Lets Apple's tools use the imported key without a password dialog, which would block an
    // unattended build.
    await security('set-key-partition-list', '-S', 'apple-tool:,apple:', '-s', '-k', password, keychain)
    // Setting the list replaces it, so the remembered keychains are named again after the new one.
    await security(...searchList, '-s', keychain, ...remembered)
    const { found } = pickIdentity(await security('find-identity', '-v', '-p', 'codesigning', keychain))
    ensure(found.length, '임시 키체인에서 Developer ID 서명 인증서를 찾지 못했습니다.')
    const notary = { APPLE_API_KEY: notaryKey, APPLE_API_KEY_ID: keyId, APPLE_API_ISSUER: issuer }
    // The undefined entries override values from the caller's environment, so that the build uses
    // this keychain and not another certificate.
    const signing = { CSC_KEYCHAIN: keychain, CSC_LINK: undefined, CSC_KEY_PASSWORD: undefined }
    await work({ env: { ...env, ...notary, ...signing }, mask })
  } finally {
    // Taken off first, so that the clean-up doesn't run a second time at exit.
    process.off('exit', restore)
    restore()
  }
}

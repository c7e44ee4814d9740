// Builds the signed macOS app. Its arguments go to the packager: `npm run dist:mac -- --arm64`.
import { join } from 'node:path'
import { messageOf } from '../src/shared/message-of.js'
import { packagerConfig, runPackager } from './packager-config.js'
import { createRun, requireAddresses, requireSettings, withTemporaryFolder } from './tooling.js'

/** Reads the newest version of a Secret Manager entry; `--out-file=…` writes it to a file instead. */
export async function readSecret(
  name: string,
  extra: string[] = [],
  { run = createRun(), project = requireSettings(['cloudProject']).cloudProject } = {},
) {
  const entry = [`--secret=${name}`, `--project=${project}`]
  const resource = await run('gcloud', ['secrets', 'versions', 'describe', 'latest', ...entry, '--format=value(name)'])
  return run('gcloud', ['secrets', 'versions', 'access', resource.split('/').at(-1)!, ...entry, ...extra])
}

interface SigningOptions {
  env?: NodeJS.ProcessEnv
  /** A private temporary folder. */
  dir: string
  read?(name: string, extra?: string[]): Promise<string>
  warn?(line: string): void
  settings?: Parameters<typeof requireSettings>[1]
}

/** The packager's environment with a certificate. Without one, the packager searches the user's keychains. */
export async function signingEnv(options: SigningOptions): Promise<NodeJS.ProcessEnv> {
  const { env = process.env, dir, read = readSecret, warn = console.warn } = options
  if (env.CSC_LINK || env.CSC_KEYCHAIN) return { ...env }
  try {
    const names = requireSettings(['certificateSecret', 'certificatePasswordSecret'], options.settings)
    const certificate = join(dir, 'signing.p12')
    await read(names.certificateSecret, [`--out-file=${certificate}`])
    return { ...env, CSC_LINK: certificate, CSC_KEY_PASSWORD: (await read(names.certificatePasswordSecret)).trim() }
  } catch (error) {
    const reason = messageOf(error).split('\n')[0]
    warn(`[dist-mac] Secret Manager 에서 서명 인증서를 꺼내지 못해 키체인을 씁니다: ${reason}`)
    return { ...env }
  }
}

export function main(values: string[]) {
  requireAddresses()
  const config = packagerConfig('darwin', requireSettings(['appId', 'downloadBase']))
  return withTemporaryFolder('wrenfield-sign-', async (dir) =>
    runPackager(config, ['--mac', ...values], await signingEnv({ dir })),
  )
}

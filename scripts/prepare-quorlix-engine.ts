// Downloads the pinned release of the built-in engine into vendor/opencode, with a record of where it came from.
import { chmodSync, copyFileSync, mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { DownloadError, downloadFile } from '../src/base/download.js'
import { RELEASE_SETTINGS } from '../src/shared/product-constants.js'
import { APP_ROOT, createRun, ensure, hashFile, requireSettings, withTemporaryFolder, writeJson } from './tooling.js'

export const FAILURE_PREFIX = ''
const VERSION = '1.18.18'
const PACKAGE = 'opencode-darwin-arm64'
const MEMBER = 'package/bin/opencode'

async function download(url: string, path: string, digest: string) {
  try {
    await downloadFile(url, path, {
      expected: { algorithm: 'sha512', encoding: 'base64', digest },
      signal: AbortSignal.timeout(120_000),
      // An error page would otherwise be hashed and reported as a failed integrity check. The
      // status is checked first, so a 404 is named as such.
      async fetch(...request) {
        const response = await fetch(...request)
        ensure(response.ok, `내장 엔진 다운로드 실패: ${response.status}`)
        return response
      },
    })
  } catch (error) {
    // Only a digest mismatch gets its own message. Other errors, the status error above among
    // them, pass through unchanged.
    throw error instanceof DownloadError && error.code === 'mismatch' ? new Error('공식 엔진 무결성 검증 실패') : error
  }
}

export function prepareQuorlixEngine(root = APP_ROOT, settings = RELEASE_SETTINGS) {
  // Throws on an empty setting, before anything is downloaded.
  const pinned = requireSettings(['engineRegistry', 'engineRepository', 'engineDigest'], settings)
  const url = `${pinned.engineRegistry}/${PACKAGE}/-/${PACKAGE}-${VERSION}.tgz`
  return withTemporaryFolder('quorlix-engine-download-', async (work) => {
    await download(url, join(work, 'engine.tgz'), pinned.engineDigest)
    // Only the engine's program is unpacked, and only after the digest has matched.
    await createRun({ cwd: work })('tar', ['-xzf', 'engine.tgz', MEMBER])
    const folder = join(root, 'vendor/opencode')
    const engine = join(folder, 'opencode-engine')
    mkdirSync(folder, { recursive: true })
    // The copy is made beside its destination because a rename can't cross file systems, and the
    // temporary folder may be on another. The final name thus appears only once the file is whole
    // and executable.
    copyFileSync(join(work, MEMBER), `${engine}.tmp`)
    chmodSync(`${engine}.tmp`, 0o755)
    renameSync(`${engine}.tmp`, engine)
    // Written last, with the hash of the installed file itself. checkQuorlixEngine compares the
    // engine with this sha256, while `integrity` belongs to the downloaded archive.
    writeJson(join(folder, 'SOURCE.json'), {
      repository: pinned.engineRepository,
      version: VERSION,
      platform: 'darwin',
      arch: 'arm64',
      url,
      integrity: `sha512-${pinned.engineDigest}`,
      sha256: await hashFile(engine, 'sha256', 'hex'),
      engineSourceModified: false,
    })
    return engine
  })
}

export async function main() {
  console.log(`공식 내장 엔진 준비 완료: ${await prepareQuorlixEngine()}`)
}

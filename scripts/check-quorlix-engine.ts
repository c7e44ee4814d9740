import { chmodSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { APP_ROOT, ensure, hashFile, readJson } from './tooling.js'

/** Before a macOS package is laid out: the engine is the one that was verified, and the terminal's helper can run. */
export async function checkQuorlixEngine(root = APP_ROOT) {
  const { sha256 } = readJson(join(root, 'vendor/opencode/SOURCE.json'))
  const found = await hashFile(join(root, 'vendor/opencode/opencode-engine'), 'sha256', 'hex')
  ensure(found === sha256, '내장 엔진 해시가 출처 기록과 달라 패키징을 중지해요.')
  // Some installers drop the execute permission, and a signed app can't put it back.
  for (const system of ['darwin-arm64', 'darwin-x64']) {
    const helper = join(root, `node_modules/@lydell/node-pty-${system}/prebuilds/${system}/spawn-helper`)
    if (existsSync(helper)) chmodSync(helper, 0o755)
  }
}

import { runProgram } from '../base/run-program.js'
import { buildCliEnv, type Environment } from '../sessions/child-environment.js'
import { type ExecutableVendor, findVendorBinary } from '../sessions/executables/vendor-binary.js'
import { parseVersion } from '../sessions/executables/versions.js'
import type { AgentDiagnosis } from '../shared/diagnosis.js'
import { VENDORS } from '../shared/sessions.js'
import { callTool, checkLoginStatus } from './login-status.js'

interface CheckOptions {
  env?: Environment
  /** OpenCode: the key and label of the app's active account, and an executable that the user chose. */
  apiKey?: string | null
  apiKeyLabel?: string
  binPath?: string | null
}

/** Finds a vendor's tool, and reads its version and its login status. Every failure is a code of the result. */
export async function checkAgent(
  vendor: ExecutableVendor,
  { env = buildCliEnv(vendor), apiKey, apiKeyLabel = 'API 키', binPath }: CheckOptions = {},
  { run = runProgram, resolveBinary = findVendorBinary } = {},
): Promise<AgentDiagnosis> {
  const binary = await resolveBinary(vendor, { checkEnv: env, binPath })
  const found = { vendor, label: VENDORS[vendor].label, binary, version: null, auth: null, error: null }
  if (!binary.ok) return { ...found, code: 'binary_missing' }

  const tool = { binary, env, run }
  const { stdout, stderr, failure } = await callTool(tool, ['--version'])
  if (failure) {
    if (failure.reason === 'timeout') {
      return { ...found, code: 'spawn_failed', error: '버전 확인이 10초 안에 끝나지 않았어요' }
    }
    return { ...found, code: failure.reason === 'missing' ? 'binary_missing' : 'spawn_failed', error: failure.message }
  }
  const running = { ...found, version: parseVersion(stdout) ?? parseVersion(stderr) }

  // Only a call of a model could show whether the key is valid.
  if (vendor === 'opencode' && apiKey) {
    return { ...running, code: 'ok', auth: { loggedIn: true, method: apiKeyLabel, verified: false } }
  }
  const status = await checkLoginStatus(vendor, tool)
  if (status.error) return { ...running, code: 'spawn_failed', error: status.error }
  return { ...running, code: status.loggedIn ? 'ok' : 'login_required', auth: { providers: null, ...status } }
}

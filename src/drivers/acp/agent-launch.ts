/*
 * Works out how to start an agent child process: the command with its arguments and environment,
 * the local service that goes with it and, for the built-in engine, the engine's own launch
 * record. Each of the two known vendors has its own path, and any other name is rejected. Both
 * paths check that their program is there, so a caller gets either a complete launch or an error.
 */
import { accessSync, constants } from 'node:fs'
import type { AgentSessionOptions } from '../../sessions/agent-session-options.js'
import { buildAgentEnv } from '../../sessions/child-environment.js'
import { resolveVendorBinary } from '../../sessions/executables/vendor-binary.js'
import { createLocalService, type LocalService } from '../opencode/local-service.js'
import { type AcpLaunch, opencodeLaunch } from '../opencode/opencode-launch.js'
import { prepareQuorlixEngine, type QuorlixLaunch } from '../quorlix/engine-launch.js'
import { enginePath, supported, UNSUPPORTED_COMPUTER } from '../quorlix/quorlix-engine.js'

/** Finds the agent's program and says how to start it. */
export async function prepareAgentLaunch(
  { vendor, cwd, env, binPath, options, reviewReadOnly, mcpServers }: AgentSessionOptions,
  engine = { supported: supported(), path: enginePath() },
): Promise<{ launch: AcpLaunch; service: LocalService; quorlix: QuorlixLaunch | null }> {
  if (vendor === 'quorlix') {
    if (!engine.supported) throw new Error(UNSUPPORTED_COMPUTER)
    const quorlix = await prepareQuorlixEngine(cwd, options?.model, engine.path)
    if (!isExecutable(quorlix.command)) {
      throw new Error('내장 무료 엔진이 준비되지 않았어요. 앱을 다시 설치해 주세요.')
    }
    const { command, args, env, service } = quorlix
    return { launch: { command, args, env, quiet: true }, service, quorlix }
  }
  if (vendor !== 'opencode') throw new Error(`알 수 없는 벤더: ${vendor}`)
  // The search for the program and its launch use this same environment, so what was found also
  // fits what is run.
  const checkEnv = buildAgentEnv(vendor, env)
  const found = resolveVendorBinary(vendor, { checkEnv, binPath })
  if (!found.ok) throw new Error('OpenCode 실행 파일을 찾지 못했어요. 설정에서 설치하거나 경로를 직접 지정해 주세요.')
  const service = await createLocalService('opencode')
  const launch = opencodeLaunch(found, checkEnv, service, {
    reviewReadOnly,
    servers: mcpServers.map(({ name }) => name),
  })
  return { launch, service, quorlix: null }
}

/**
 * A missing file and one without execute permission both make `accessSync` throw, so they give the
 * same answer.
 */
function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

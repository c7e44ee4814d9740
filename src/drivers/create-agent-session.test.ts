/*
 * Checks which session class the factory picks for each vendor value by comparing constructors,
 * and that an unknown vendor is refused only once its session is started.
 */
import { expect, it } from 'vitest'
import { AcpAgentSession } from './acp/acp-session.js'
import { ClaudeSdkSession } from './claude/claude-sdk-session.js'
import { CodexAppServerSession } from './codex/codex-app-server-session.js'
import { createAgentSession } from './create-agent-session.js'
import { QuorlixSession } from './quorlix/quorlix-session.js'

const make = (vendor?: string) =>
  createAgentSession({ vendor, cwd: '/', mcpServers: [], onUpdate: () => {}, decidePermission: () => null })

it('gives each vendor its driver, and an unknown one a start that fails', async () => {
  const drivers = [undefined, 'claude', 'codex', 'opencode', 'quorlix', 'unknown'].map(
    (vendor) => make(vendor).constructor,
  )
  // The expected classes of 'opencode', 'quorlix' and 'unknown', in that order: an unknown vendor
  // still gets a session object.
  const acp = [AcpAgentSession, QuorlixSession, AcpAgentSession]
  expect(drivers).toEqual([ClaudeSdkSession, ClaudeSdkSession, CodexAppServerSession, ...acp])
  await expect(make('unknown').start()).rejects.toThrow('알 수 없는 벤더: unknown')
})

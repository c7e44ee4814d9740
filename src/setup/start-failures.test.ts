/*
 * Checks how a failed agent start becomes a code and a sentence for the user. A table feeds
 * prepared errors straight to describeStartFailure. After it, startFailure writes shell scripts to
 * a temporary folder, starts them through real agent sessions and classifies what startWithin
 * throws. The last test uses a stub session and fake timers to compare the vendors' time limits.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import { createAgentSession } from '../drivers/create-agent-session.js'
import { failureOf } from '../sessions/failure-words.js'
import { describeStartFailure, type StartFailureCode, startWithin } from './start-failures.js'

const withCode = (code: string) => Object.assign(new Error(`spawn /opt/claude ${code}`), { code })

// The row with exit code 127 also quotes a login error, yet stays spawn_failed because the exit
// pattern is tried first. EACCES without a syscall counts as a spawn error, while EEXIST from
// mkdir is a folder failure whose message names the path.
it.each<[unknown, StartFailureCode, string]>([
  [withCode('ENOENT'), 'binary_missing', 'Claude 실행 파일을 찾지 못했어요. 설정에서 연결 상태를 확인해 주세요.'],
  [withCode('EACCES'), 'spawn_failed', 'Claude에 연결하지 못했어요. 설정에서 다시 로그인해 주세요.'],
  [
    Object.assign(withCode('EEXIST'), { syscall: 'mkdir', path: '/data/agent-workspace' }),
    'handshake_failed',
    '앱의 폴더에 쓰지 못했어요. 권한과 남은 저장 공간을 확인해 주세요: /data/agent-workspace',
  ],
  [
    new Error('Claude Code process exited with code 127\nauthentication_failed: Please run /login'),
    'spawn_failed',
    'Claude에 연결하지 못했어요.',
  ],
  [new Error('Codex process terminated by signal SIGKILL'), 'spawn_failed', 'Claude에 연결하지 못했어요.'],
  [
    new Error('authentication_failed: Please run /login'),
    'login_required',
    'Claude 로그인이 필요해요. 설정에서 다시 로그인해 주세요.',
  ],
  ['request timed out', 'handshake_timeout', 'Claude가 응답하지 않아요. 잠시 뒤 다시 시도해 주세요.'],
  [
    failureOf('settings', '/home/a/opencode.json'),
    'handshake_failed',
    'Claude 설정 파일에 오류가 있어요: /home/a/opencode.json',
  ],
  [new Error('workspace routing discovery failed'), 'handshake_failed', '인터넷 연결을 확인하고'],
  [new Error('ACP connection closed'), 'handshake_failed', 'Claude에 연결하지 못했어요.'],
  ['boom', 'handshake_failed', 'Claude에 연결하지 못했어요. 설정에서 다시 로그인해 주세요.'],
  [null, 'handshake_failed', 'Claude에 연결하지 못했어요.'],
])('tells the user what %s means', (error, code, message) => {
  expect(describeStartFailure(error, 'Claude')).toEqual({ code, message: expect.stringContaining(message) })
})

const folder = mkdtempSync(join(tmpdir(), 'wfd-start-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

/** Starts an agent whose program reports the newest version and then runs `body`. */
async function startFailure(vendor: string, name: string, body: string, timeoutMs?: number) {
  const program = join(folder, `${vendor}-${name}`)
  // Only a call with --version prints the version and exits; other calls reach `body`. The mode
  // makes the script executable.
  writeFileSync(program, `#!/bin/sh\ncase "$*" in *--version*) echo 99.0.0; exit;; esac\n${body}\n`, { mode: 0o755 })
  const session = createAgentSession({
    vendor,
    cwd: folder,
    mcpServers: [],
    binPath: program,
    env: { HOME: folder, CLAUDE_CODE_EXECUTABLE: program, CODEX_PATH: program },
    onUpdate() {},
    decidePermission: () => undefined,
  })
  try {
    await startWithin(session, timeoutMs)
    return null
  } catch (error) {
    return describeStartFailure(error, vendor).code
  } finally {
    // startWithin leaves disposal to its caller, also after a timeout, when the program may still
    // be sleeping.
    session.dispose()
  }
}

it.each([
  ['claude', 'spawn_failed'],
  ['codex', 'handshake_failed'],
  ['opencode', 'handshake_failed'],
])('gives up on a %s that talks rubbish or ends', async (vendor, atItsEnd) => {
  // The output is no valid reply and the process stays alive, so the limit of 1 s decides. The
  // other script exits at once and keeps the vendor's default limit.
  const talks = startFailure(vendor, 'talks', 'echo "<html>hello"; exec sleep 60', 1_000)
  const ends = startFailure(vendor, 'ends', 'exit 3')
  expect(await Promise.all([talks, ends])).toEqual(['handshake_timeout', atItsEnd])
})

it("waits for an OpenCode that waits for the user's own tool servers", async () => {
  // The fake clock must be in place before startWithin sets its timers. 40 s lies between the
  // limits of 30 s for Claude and 60 s for OpenCode.
  vi.useFakeTimers()
  const start = () => new Promise<void>((resolve) => setTimeout(resolve, 40_000))
  const starts = ['claude', 'opencode'].map((vendor) => startWithin({ start, opts: { vendor } } as never))
  // Attached before the clock moves, so that Claude's rejection at 30 s already has a handler.
  const outcomes = Promise.allSettled(starts)
  await vi.advanceTimersByTimeAsync(40_000)
  vi.useRealTimers()
  expect((await outcomes).map(({ status }) => status)).toEqual(['rejected', 'fulfilled'])
})

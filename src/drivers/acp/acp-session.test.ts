/*
 * Drives AcpAgentSession against a scripted agent and checks both sides: the requests that reach
 * the agent, and the results, updates and errors that come back. A case hands makeSession a script
 * of the agent's behaviour plus options, then awaits start(), which settles the session id that
 * later prompts, steering and option changes send along. Some callbacks act on the session while a
 * turn runs, so those cases depend on the order in which the session registers listeners and ends
 * its turn.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import { makeAcpSession } from '../../../test/support/acp-session.js'
import type { McpServerEntry, PermissionRequest } from '../../shared/sessions.js'
import { AcpAgentSession, type AcpSessionOptions } from './acp-session.js'

/**
 * The case's options are spread last, so they can replace the common ones, as the start failure
 * does with binPath and env.
 */
const makeSession = (script: object, options: Partial<AcpSessionOptions> = {}) =>
  makeAcpSession(script, (common) => new AcpAgentSession({ ...common, vendor: 'opencode', ...options }))

describe('an ACP agent', () => {
  const servers: McpServerEntry[] = [
    { name: 'shop', type: 'http', url: 'http://127.0.0.1:1/mcp', headers: [] },
    { name: 'files', command: 'files', args: [], env: [] },
  ]

  it('gets what it can take, and sends its words back unchanged', async () => {
    // Empty capabilities lack mcpCapabilities.http, so start() drops the http server and keeps
    // only servers[1].
    const init = { _meta: { steering: { supported: true } }, agentCapabilities: {} }
    const { session, folder, requests } = makeSession({ init }, { mcpServers: servers })
    await session.start()
    expect(requests('session/new')).toEqual([{ cwd: folder, mcpServers: [servers[1]] }])
    expect(session).toMatchObject({ usedMcp: true, usedMcpNames: ['files'], steeringSupported: true })

    // Only an image block with a path is rewritten on its way out, so this link has to arrive as
    // it is.
    const blocks = [{ type: 'resource_link' as const, name: 'a.md', uri: 'file:///a.md' }]
    await session.prompt('안녕')
    await session.prompt(blocks)
    const sessionId = 'session-1'
    expect(requests('session/prompt')).toEqual([
      { sessionId, prompt: [{ type: 'text', text: '안녕' }] },
      { sessionId, prompt: blocks },
    ])
    expect(await session.steer('잠깐')).toEqual({ outcome: 'steered' })
    expect(requests('_session/steering')).toEqual([
      {
        sessionId,
        prompt: [{ type: 'text', text: '잠깐' }],
        _meta: { steering: { idleBehavior: 'promptRequired' } },
      },
    ])
  })

  // A null error also means that the session counts as resumed. A refused load falls through to
  // session/new, hence the id session-1. Without loadSession, no load is tried.
  it.each([
    { title: 'loads it', script: { init: { agentCapabilities: { loadSession: true } } }, error: null },
    {
      title: 'says why it cannot',
      script: { init: { agentCapabilities: { loadSession: true } }, refuses: { 'session/load': ['no such session'] } },
      error: '지난 세션을 찾지 못해 새 세션으로 시작해요.',
    },
    { title: 'knows no saved ones', script: {}, error: '이 에이전트는 세션 복원을 지원하지 않아요' },
  ])('takes over a saved session: $title', async ({ script, error }) => {
    const { session, updates } = makeSession(script, { resume: { sessionId: 'saved' } })
    await session.start()
    expect(session).toMatchObject({
      resumed: !error,
      resumeError: error,
      sessionId: error ? 'session-1' : 'saved',
    })
    // Updates that arrive during session/load are dropped.
    expect(updates).toEqual([])
  })

  it('asks the policy with its own options, and closes what a stop leaves open', async () => {
    const options = [{ optionId: 'once', kind: 'allow_once', name: 'Allow' }]
    const script = { turns: { any: { steps: [{ ask: options }] } } }
    // One answer per prompt: an option, a refusal, and a promise that never settles, which only a
    // stop can get past.
    const answers = ['once', null, new Promise<string>(() => {})]
    const seen: PermissionRequest[] = []
    const { session, text } = makeSession(script, {
      decidePermission(request) {
        seen.push(request)
        // The third one stays open until the user stops the turn.
        if (seen.length === 3) void session.cancel()
        // The session listens for the abort before it calls this, so a cancel made in here still
        // resolves the open request with null.
        return answers[seen.length - 1]
      },
    })
    await session.start()
    for (const _ of answers) await session.prompt('해 줘')
    const refused = '{"outcome":{"outcome":"cancelled"}}'
    // The third reply is still shown, because a user's stop alone doesn't make the session ignore
    // updates.
    expect(text()).toBe(`{"outcome":{"outcome":"selected","optionId":"once"}}${refused}${refused}`)
    expect(seen[0]).toMatchObject({ sessionId: 'session-1', toolCall: { title: 'ls' }, options })
  })

  it('leaves no question open when its turn ends', async () => {
    const answers: Promise<unknown>[] = []
    const { session } = makeSession(
      { turns: { any: { steps: [{ say: ['a', '지울게요.'] }] } } },
      {
        askUser: () => new Promise(() => {}),
        // The question is asked in mid-turn and nobody answers it. Unless runPrompt cancels it at
        // the end, Promise.all below never settles.
        onUpdate: () => answers.push(session.askUser({ kind: 'question', questions: [] })),
      },
    )
    await session.start()
    await session.prompt('둘 다 지워 줘')
    expect(await Promise.all(answers)).toEqual([null])
  })

  it('is left alone when it does not confirm a stop', async () => {
    // The first prompt ends 50 ms after the stop without the agent's word. The second waits up to
    // 50 ms more for the old one, then ends the agent and rejects.
    const script = { deaf: true, turns: { any: { steps: [{ say: ['a', '음'] }], hangs: true } } }
    const { session } = makeSession(script, { limits: { stopMs: 50 }, onUpdate: () => session.cancel() })
    await session.start()
    expect(await session.prompt('안녕')).toEqual({ stopReason: 'cancelled' })
    await expect(session.prompt('다시')).rejects.toThrow('(Connection closed)')
    expect(session.disposed).toBe(true)
  })

  it('ends the turn at a usage limit that lasts long, and works again after it', async () => {
    const next = Date.now() + 3_600_000
    const retry = { type: 'retry', attempt: 1, message: 'Rate limit exceeded', next }
    // The model's values are the turns' names, so changing the option moves the next prompt to the
    // turn that ends.
    const turns = { long: { steps: [{ say: ['a', '음'] }, { status: retry }], hangs: true }, short: {} }
    const model = { id: 'model', category: 'model', type: 'select', currentValue: 'long', options: [] }
    const { session } = makeSession({ turns, options: [model] })
    await session.start()
    // The retry status counts in milliseconds, resetAt in seconds.
    const refusal = { code: 'rate_limit', resetAt: next / 1_000 }
    await expect(session.prompt('안녕')).rejects.toMatchObject(refusal)
    await session.setConfigOption('model', 'short')
    expect(await session.prompt('다시')).toEqual({ stopReason: 'end_turn' })
  })

  it('may send what nobody understands', async () => {
    const metadata = { todos: [null, { content: { toString: 1 } }] }
    const todos = { sessionUpdate: 'tool_call_update', status: 'completed', rawOutput: { metadata } }
    const steps = [{ update: undefined }, { update: null }, { update: todos }, { say: ['a', '안녕하세요.'] }]
    const { session, text } = makeSession({ turns: { any: { steps } } })
    const log = vi.spyOn(console, 'error').mockImplementation(() => {})
    await session.start()
    await session.prompt('안녕')
    expect(text()).toBe('안녕하세요.')
    expect(log).toHaveBeenCalledOnce()
  })

  it('that does not start fails the start', async () => {
    const missing = makeSession({}, { binPath: '/nowhere/opencode', env: { HOME: '/nowhere', PATH: '' } })
    await expect(missing.session.start()).rejects.toMatchObject({ code: 'ENOENT' })
    const refusing = makeSession({ refuses: { 'session/new': ['not signed in'] } })
    await expect(refusing.session.start()).rejects.toThrow('not signed in')
  })

  it('names the settings file that keeps it from starting', async () => {
    const { session, folder } = makeSession({})
    const report = 'Error: Configuration is invalid at /home/a/opencode.json\n↳ Expected array, got "npx"'
    const program = join(folder, 'agent')
    // Answers the version check, but otherwise prints the report and exits with 1. The closed
    // connection then makes start() reject with the settings error read from stderr.
    writeFileSync(program, `#!/bin/sh\n[ "$1" = --version ] && exec echo 1.0.0\necho '${report}' >&2; exit 1\n`)
    await expect(session.start()).rejects.toMatchObject({ reason: 'settings', message: '/home/a/opencode.json' })
  })
})

/*
 * Drives the computer tools through the whole app. The app gives a scripted session the address
 * and headers of its tool server, a real MCP client connects with them, and the calls end in a
 * scripted Mac that records its actions. A session gets its tools when it starts, so the tests
 * switch the setting, restart the agent and connect to the new session.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { createFakeShell } from '../../../test/support/fake-shell.js'
import type { ScriptedSession } from '../../../test/support/scripted-agent.js'
import { startScriptedApp, stateOf } from '../../../test/support/scripted-app.js'
import { startScriptedMac } from '../../../test/support/scripted-mac.js'

const until = <Value>(look: () => Value) => vi.waitUntil(look, { timeout: 15_000 })
const entryOf = ({ opts }: ScriptedSession) => opts.mcpServers.find(({ name }) => name === 'wrenfield-computer')

async function connect(session: ScriptedSession) {
  const entry = entryOf(session)
  // Also narrows the type: an entry without a `url` would be no HTTP server.
  if (!entry || !('url' in entry)) throw new Error('the session has no computer server')
  // The session lists its headers as name and value pairs, while `fetch` takes an object. Without
  // them the server would not accept the client.
  const headers = Object.fromEntries((entry.headers ?? []).map(({ name, value }) => [name, value]))
  const client = new Client({ name: 'test', version: '1' })
  await client.connect(new StreamableHTTPClientTransport(new URL(entry.url), { requestInit: { headers } }))
  onTestFinished(() => client.close())
  // A server that closes after half a second leaves a call that still runs without an answer.
  const answered = { timeout: 15_000 }
  // A tool that fails still answers with content, so a test can match the text of an interrupted
  // call. Only a lost or refused connection rejects.
  const call = async (name: string, values = {}) =>
    JSON.stringify(
      (await client.callTool({ name: `computer_${name}`, arguments: values }, undefined, answered)).content,
    )
  return { client, call }
}

/**
 * The platform is passed in, so the macOS behaviour can also be tested on Linux.
 */
async function open(computerPlatform: NodeJS.Platform = 'darwin') {
  const mac = startScriptedMac()
  const userDataDir = join(mac.folder, 'data')
  const desktop = createFakeShell({ userDataDir })
  const { shell, windows, ask } = desktop
  Object.assign(shell, { desktopCapturer: mac.shell.desktopCapturer })
  Object.assign(shell.screen, mac.shell.screen)
  Object.assign(shell.systemPreferences, mac.shell.systemPreferences)
  // Closing the main window lets the app stop what it has started.
  onTestFinished(() => void windows[0]?.emit('closed'))
  const { agents, newestChat } = await startScriptedApp(desktop, { computerPlatform })
  const chat = newestChat()
  const state = () => stateOf(chat)
  // `waitUntil` resolves with the truthy value itself, here the newest session.
  const untilReady = () => until(() => state()?.agent.status === 'ready' && agents.sessions.at(-1))
  await untilReady()
  await ask(chat, 'agent.openSettings')
  // The second window is the settings window that the line above has opened. The switch is refused
  // when it comes from a chat.
  const settings = windows[1]!.views[0]!.webContents
  return {
    mac,
    userDataDir,
    chat,
    ask,
    state,
    untilReady,
    turnTo: (value: boolean) => ask(settings, 'setup.computerUse', value),
    restart: () => ask(chat, 'agent.restart').then(untilReady),
  }
}

describe.skipIf(process.platform === 'win32')('the computer tools in the app', () => {
  test('they join the next session, make it private, and end with the switch in mid-turn', async () => {
    const { mac, userDataDir, chat, ask, state, untilReady, turnTo, restart } = await open()
    const first = await untilReady()
    expect(await ask(chat, 'setup.computerUse', true)).toEqual({ ok: false, error: '설정 창에서 변경해 주세요.' })
    expect(await turnTo(true)).toEqual({ ok: true })
    expect(state().computerUse).toEqual({ supported: true, enabled: true })
    // Switching on leaves the running session as it was: no server, no private mark, and not
    // replaced.
    expect([entryOf(first), first.opts.privateDiagnostics, first.disposed]).toEqual([undefined, false, false])

    // Connects to a session that the next restart replaces, to show that its token ends with it.
    const replaced = await connect(await restart())
    const session = await restart()
    await expect(replaced.call('apps')).rejects.toThrow('invalid_token')
    expect(session.opts.privateDiagnostics).toBe(true)
    const { client, call } = await connect(session)
    expect((await client.listTools()).tools).toHaveLength(9)
    expect(await call('screenshot')).toContain('image/png')
    await call('screenshot')
    const pictures = () =>
      readdirSync(join(userDataDir, 'task-runtime', state().conversationId)).filter((name) => name.endsWith('.png'))
    expect(pictures()).toHaveLength(2)
    // The names sort in the order in which the pictures were taken, so the second is the newer
    // one.
    const [, newest] = pictures().sort()
    await call('focus', { name: 'Finder' })
    expect(chat.received('agent.onNotice')).toContain('에이전트가 Finder 앱을 다루고 있어요. 멈추려면 중지를 누르세요.')

    /** Leaves a key press waiting for the front app, one step before its action. */
    async function interrupt(stop: () => Promise<unknown>) {
      const turn = ask(chat, 'agent.send', '저장해 줘')
      await until(() => session.turn)
      // The hold must be in place before the call, or the key press could run through before
      // `stop`.
      const release = mac.hold()
      // Caught at once, because the connection can break while nobody is waiting for the call yet.
      const pressed = call('press', { key: 'Enter' }).catch(() => '연결 끊김')
      await until(mac.isHolding)
      await stop()
      // Released only after the stop, so a press that was not cancelled would go on and appear in
      // `mac.actions()`.
      release()
      await turn
      return pressed
    }
    expect(await interrupt(() => ask(chat, 'agent.cancel'))).toContain('도구 실행이 중단됐어요.')
    // The end of the turn removes the older picture and keeps the newest.
    expect(pictures()).toEqual([newest])
    // The server closes together with the switch, so the answer may or may not get out before the
    // connection is cut.
    expect(await interrupt(() => turnTo(false))).toMatch(/도구 실행이 중단됐어요|연결 끊김/)
    await expect(call('apps')).rejects.toThrow()
    const last = await untilReady()
    // The conversation stays private after the tools are gone, since it already contains what they
    // showed.
    expect([session.disposed, entryOf(last), last.opts.privateDiagnostics]).toEqual([true, undefined, true])
    // Neither key press has reached the Mac.
    expect(mac.actions()).toEqual([['focus', 'Finder']])
  })

  test('a setting or a private mark that cannot be saved leaves the conversation without them', async () => {
    const { userDataDir, chat, state, turnTo, restart } = await open()
    const file = join(userDataDir, 'computer-use.json')
    // A folder in the place of the settings file makes the write fail.
    mkdirSync(file)
    expect(await turnTo(true)).toMatchObject({ ok: false, error: expect.stringContaining('저장하지 못했어요') })
    expect(state().computerUse.enabled).toBe(false)
    rmSync(file, { recursive: true })

    await turnTo(true)
    // An empty file at this path keeps the private mark from being saved, and without the mark the
    // session gets no tools.
    writeFileSync(join(userDataDir, 'diagnostics', 'private-conversations'), '')
    expect(entryOf(await restart())).toBeUndefined()
    expect(chat.received('agent.onNotice')).toContainEqual(
      expect.stringContaining('개인정보 보호 기록을 저장하지 못해'),
    )
  })

  test('on another system they cannot be switched on, not even in the file', async () => {
    const { userDataDir, state, turnTo, restart } = await open('linux')
    const file = join(userDataDir, 'computer-use.json')
    expect(await turnTo(true)).toEqual({ ok: false, error: '컴퓨터 도구는 아직 macOS에서만 돼요.' })
    // The refusal comes before anything is written.
    expect([state().computerUse.supported, existsSync(file)]).toEqual([false, false])
    writeFileSync(file, '{"enabled":true}')
    expect(entryOf(await restart())).toBeUndefined()
  })
})

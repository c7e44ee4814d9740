/*
 * Checks what prepareQuorlixEngine writes to disk and hands back, using real temporary folders and
 * never running the engine's program. Where checkFreeModel needs someone to answer, a small HTTP
 * server listens on the port that the launch has chosen. Folders come from makeFolder, which notes
 * them for removal after each test.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { IDENTITY_POLICY, RESPONSE_STYLE } from './agent-prompts.js'
import { prepareQuorlixEngine } from './engine-launch.js'

const folders: string[] = []
afterEach(() => {
  vi.unstubAllEnvs()
  // Emptying the list while reading it leaves nothing for the next test to remove again.
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true, force: true })
})
function makeFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'engine-'))
  folders.push(folder)
  return folder
}

it('starts in a closed environment below the working folder', async () => {
  vi.stubEnv('OPENAI_API_KEY', 'of-the-user')
  const cwd = makeFolder()
  const launches = []
  // All three share one working folder, so this also shows that preparing again over existing
  // folders works.
  for (const preferred of [undefined, 'opencode/big-pickle', 'opencode/mimo-v2.5-free']) {
    launches.push(await prepareQuorlixEngine(cwd, preferred, '/engine'))
  }
  const [
    {
      args,
      env,
      service: { url },
    },
  ] = launches as [(typeof launches)[0]]
  expect(`http://127.0.0.1:${args.at(-1)}`).toBe(url)
  expect(args.slice(0, -1)).toEqual(['acp', '--hostname', '127.0.0.1', '--port'])
  // Fifteen come from engineEnvironment and two from the local service, the password among them. A
  // variable added on purpose must raise this number.
  expect(Object.keys(env)).toHaveLength(17)
  expect(JSON.stringify(env)).not.toContain('of-the-user')
  // Three different passwords: none is reused between launches.
  expect(new Set(launches.map((launch) => launch.env.OPENCODE_SERVER_PASSWORD)).size).toBe(3)

  expect(env.XDG_DATA_HOME).toBe(join(cwd, '.quorlix-engine', 'data'))
  // The mask leaves only the permission bits: the owner may do everything, others nothing.
  expect(statSync(env.XDG_DATA_HOME!).mode & 0o777).toBe(0o700)
  expect(existsSync(join(cwd, '.git'))).toBe(false)
  for (const launch of launches) {
    // The third launch preferred the mimo model and still starts with big-pickle, though the
    // whitelist names both.
    expect(JSON.parse(launch.env.OPENCODE_CONFIG_CONTENT!)).toMatchObject({
      model: 'opencode/big-pickle',
      small_model: 'opencode/big-pickle',
      enabled_providers: ['opencode'],
      provider: { opencode: { whitelist: ['big-pickle', 'mimo-v2.5-free'] } },
      snapshot: false,
      instructions: [join(cwd, 'AGENTS.md')],
      agent: { build: { prompt: `${IDENTITY_POLICY}\n\n${RESPONSE_STYLE}` } },
    })
  }
  expect(IDENTITY_POLICY.split('\n')).toHaveLength(8)
})

it('keeps foreign logins away from the free engine', async () => {
  const cwd = makeFolder()
  const folder = join(cwd, '.quorlix-engine/data/opencode')
  mkdirSync(folder, { recursive: true })
  // An empty login file is accepted; a single entry in it is enough to refuse.
  writeFileSync(join(folder, 'auth.json'), '{}')
  await prepareQuorlixEngine(cwd)
  writeFileSync(join(folder, 'auth.json'), '{"openai":{"type":"api","key":"x"}}')
  await expect(prepareQuorlixEngine(cwd)).rejects.toThrow('외부 인증 정보가 있어')
})

it('uses a model only while it costs nothing', async () => {
  const launch = await prepareQuorlixEngine(makeFolder())
  // The server reads this at each request, so a test step changes the answer by assigning it.
  // While it is undefined, the provider is listed without models.
  let model: object | undefined
  let requests = 0
  const engine = createServer((_, response) => {
    requests++
    const models = model && { 'big-pickle': model }
    response.end(JSON.stringify({ all: [{ id: 'opencode', models }] }))
  })
  await new Promise<void>((resolve) => engine.listen(Number(launch.args.at(-1)), '127.0.0.1', resolve))
  try {
    model = { cost: { input: 0, output: 0 }, status: 'active' }
    await launch.checkFreeModel()
    // The loop assigns the outer variable itself. The cases are a missing model, one whose output
    // alone costs something, and a free one that is deprecated.
    for (model of [
      undefined,
      { cost: { input: 0, output: 1 } },
      { cost: { input: 0, output: 0 }, status: 'deprecated' },
    ]) {
      await expect(launch.checkFreeModel()).rejects.toThrow('사용할 수 있는 무료 모델이 없어요.')
    }
    // One accepted check and three refused ones: each asks the service anew, and no earlier result
    // is kept.
    expect(requests).toBe(4)
    for (const value of ['openai/paid', 'opencode/other', 'big-pickle']) {
      await expect(launch.checkFreeModel(value)).rejects.toThrow('허용되지 않은 무료 모델이에요.')
    }
    // Still four, since a value that isn't allowed is refused before any request. The bare id
    // without its provider counts as such.
    expect(requests).toBe(4)
  } finally {
    // A connection that the client keeps open could otherwise delay the server's close.
    engine.closeAllConnections()
    engine.close()
  }
})

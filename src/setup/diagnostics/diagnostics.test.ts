import { randomUUID } from 'node:crypto'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gunzipSync } from 'node:zlib'
import { expect, onTestFinished, test } from 'vitest'
import { createDiagnostics } from './diagnostics.js'

interface Batch {
  batch_id: string
  reason: string
  events: { type: string; data: unknown }[]
  [field: string]: unknown
}
const unpack = (data: Uint8Array): Batch => JSON.parse(gunzipSync(data).toString())
const brief = ({ reason, events }: Batch) => `${reason}: ${events.map(({ type }) => type).join(' ')}`

function setUp() {
  const userDataDir = mkdtempSync(join(tmpdir(), 'diagnostics-'))
  onTestFinished(() => rmSync(userDataDir, { recursive: true }))
  const path = (...names: string[]) => join(userDataDir, 'diagnostics', ...names)
  for (const name of ['queue', 'turns']) mkdirSync(path(name), { recursive: true })
  const environment = {
    time: 0,
    cookie: 'session=1',
    /** By conversation. */
    cookies: {} as Record<string, string>,
    config: {} as object | null,
    status: (_batch: Batch, _cookie?: string) => 200,
  }
  const sent: Batch[] = []
  const open = () =>
    createDiagnostics({
      userDataDir,
      autoUpload: false,
      now: () => environment.time,
      logger: { warn() {} },
      getCookie: async (id) => environment.cookies[id ?? ''] ?? environment.cookie,
      getTranscript: (id) => [{ kind: 'user', text: `said in ${id}` }],
      async fetchImpl(_url, { body, headers } = {}) {
        if (!body)
          return environment.config
            ? Response.json({ diagnostics: environment.config })
            : new Response(null, { status: 503 })
        const batch = unpack(body as Buffer)
        const status = environment.status(batch, (headers as { cookie?: string }).cookie)
        if (status === 200) sent.push(batch)
        return new Response(null, { status })
      },
    })
  const queued = () =>
    readdirSync(path('queue'))
      .filter((name) => name.endsWith('.gz'))
      .map((name) => unpack(readFileSync(path('queue', name))))
  return { diagnostics: open(), open, path, environment, sent, queued }
}

test('each event is in the batch of its turn, also while two tasks work', async () => {
  const { diagnostics, queued } = setUp()
  diagnostics.record('outside')
  const [lost, first, second] = ['a', 'a', 'b'].map((conversationId) => diagnostics.beginTurn({ conversationId })!)
  expect(await diagnostics.endTurn(lost!)).toEqual({ skipped: true })
  await diagnostics.heartbeat()
  diagnostics.record('of a', {}, 'a')
  diagnostics.recordError(new Error('Bearer 12345678'), { conversationId: 'b' })
  diagnostics.record('of a', {}, 'a')
  await diagnostics.endTurn(second!, { reason: 'error' })
  await diagnostics.endTurn(first!)
  expect(queued().map(brief).sort()).toEqual([
    'error: session.error turn.end',
    'heartbeat: turn.start user.message',
    'heartbeat: turn.start user.message',
    'interrupted: turn.start user.message',
    'session: outside',
    'turn: of a of a turn.end',
  ])
  expect(queued().find(({ reason }) => reason === 'error')).toMatchObject({
    conversation_id: 'b',
    transcript: [{ text: 'said in b' }],
    events: [{ data: { name: 'Error', message: 'Bearer [REDACTED]' } }, {}],
  })
})

test('events of a heartbeat that could not be queued come with the end of the turn', async () => {
  const { diagnostics, queued, path } = setUp()
  const turnId = diagnostics.beginTurn({})!
  rmSync(path('queue'), { recursive: true, force: true })
  writeFileSync(path('queue'), '')
  await expect(diagnostics.heartbeat()).rejects.toThrow()
  rmSync(path('queue'))
  mkdirSync(path('queue'))
  await diagnostics.endTurn(turnId)
  expect(queued().map(brief)).toEqual(['turn: turn.start user.message turn.end'])
})

test('a large turn is split, without losing an event', async () => {
  const { diagnostics, queued } = setUp()
  const turnId = diagnostics.beginTurn({})!
  for (let count = 0; count < 30; count++) diagnostics.record('big', 'x'.repeat(1024 * 1024))
  const { batchId } = await diagnostics.endTurn(turnId)
  const pieces = queued()
  expect(pieces).toMatchObject(
    [1, 2].map((part) => ({ batch_id: `${batchId}-p${part}`, split_of: batchId, part, parts: 2 })),
  )
  expect(pieces.flatMap(({ events }) => events)).toHaveLength(33)
})

test('a private conversation leaves no content, also after a crash, an error and a quit', async () => {
  const { diagnostics, open, queued, path } = setUp()
  diagnostics.markPrivateConversation('secret')
  const turn = { conversationId: 'secret', userText: 'said in secret', attachments: [{ name: 'said in secret' }] }
  diagnostics.beginTurn(turn)
  const next = open()
  expect([(await next.start()).recovered.length, next.installId]).toEqual([1, diagnostics.installId])
  await next.endTurn(next.beginTurn(turn)!, { reason: 'error' })
  next.beginTurn(turn)
  await next.stop()
  expect(
    queued()
      .map(({ reason }) => reason)
      .sort(),
  ).toEqual(['error', 'quit', 'recovered', 'session'])
  expect(JSON.stringify(queued())).not.toContain('said in')
  expect([next.beginTurn(turn), next.recordUrgent('late')]).toEqual([null, null])

  expect([null, 'other', '../x'].map(next.isPrivateConversation)).toEqual([false, false, true])
  rmSync(path('private-conversations'), { recursive: true })
  writeFileSync(path('private-conversations'), '')
  expect(() => next.markPrivateConversation('other')).toThrow()
  expect(next.isPrivateConversation('other')).toBe(true)
})

test('the open turn of another running copy is left alone', async () => {
  const { diagnostics, path } = setUp()
  const other = randomUUID()
  writeFileSync(path('turns', `${other}.pid`), String(process.ppid))
  writeFileSync(path('turns', `${other}-1.jsonl`), '{"type":"theirs"}\n')
  expect([(await diagnostics.start()).recovered, readdirSync(path('turns')).length]).toEqual([[], 2])
  await diagnostics.stop()
})

test.each<[string, Partial<ReturnType<typeof setUp>['environment']>, string[], number]>([
  ['everything, the urgent first', {}, ['session', 'error'], 0],
  ['nothing while the server has switched it off', { config: { enabled: false } }, [], 2],
  ['only the urgent before a login', { cookie: '' }, ['session'], 1],
  ['the urgent without a stale cookie', { status: (_batch, cookie) => (cookie ? 401 : 200) }, ['session'], 1],
  ['the next after a refused one', { status: ({ anonymous }) => (anonymous ? 413 : 200) }, ['error'], 0],
  ['nothing after a failure of the server', { status: ({ anonymous }) => (anonymous ? 500 : 200) }, [], 2],
])('uploads %s', async (_name, change, reasons, left) => {
  const { diagnostics, environment, sent, queued } = setUp()
  Object.assign(environment, change)
  await diagnostics.endTurn(diagnostics.beginTurn({})!, { reason: 'error' })
  diagnostics.recordUrgent('process.gone')
  await diagnostics.uploadPending()
  expect([sent.map(({ reason }) => reason), queued().length]).toEqual([reasons, left])
})

test('a batch that is written during an upload follows at once', async () => {
  const { diagnostics, environment, sent } = setUp()
  const [first, second] = ['a', 'b'].map((conversationId) => diagnostics.beginTurn({ conversationId })!)
  environment.status = () => {
    if (sent.length === 0) void diagnostics.endTurn(second!).then(() => diagnostics.uploadPending())
    return 200
  }
  await diagnostics.endTurn(first!)
  await diagnostics.uploadPending()
  expect(sent).toHaveLength(2)
})

test("a batch goes with the login of its conversation's member", async () => {
  const { diagnostics, environment, queued, path } = setUp()
  const logins: unknown[] = []
  environment.cookies = { a: 'session=a', out: '' }
  environment.status = ({ conversation_id }, cookie) => {
    logins.push([conversation_id, cookie])
    return conversation_id === 'a' ? 401 : 200
  }
  // Those without a login don't count.
  const signedOut = Array.from({ length: 20 }, () => 'out')
  for (const conversationId of ['a', 'b', ...signedOut]) {
    await diagnostics.endTurn(diagnostics.beginTurn({ conversationId })!)
  }
  await diagnostics.uploadPending({ limit: 2 })
  expect(logins.sort()).toEqual([
    ['a', 'session=a'],
    ['b', 'session=1'],
  ])
  expect(queued()).toHaveLength(21)

  // The rest of the queue isn't read once the login on screen is refused.
  environment.status = () => 401
  await diagnostics.endTurn(diagnostics.beginTurn({ conversationId: 'b' })!)
  writeFileSync(path('queue', 'z.json.gz'), 'rubbish')
  await diagnostics.uploadPending()
  expect(readdirSync(path('queue'))).toContain('z.json.gz')
})

test('the app starts and works without a folder for its records', async () => {
  const { open, path } = setUp()
  rmSync(path(), { recursive: true })
  writeFileSync(path(), '')
  const diagnostics = open()
  await diagnostics.start()
  await diagnostics.endTurn(diagnostics.beginTurn({ conversationId: 'a' })!)
  await diagnostics.stop()

  rmSync(path())
  mkdirSync(path('state.json'), { recursive: true })
  expect(open().supportCode).toMatch(/^WF-/)
})

test.skipIf(process.platform === 'win32')('no other user of the computer can open the folders', async () => {
  const { open, path } = setUp()
  rmSync(path(), { recursive: true })
  const diagnostics = open()
  await diagnostics.endTurn(diagnostics.beginTurn({})!)
  for (const folder of ['.', 'queue', 'turns']) expect(statSync(path(folder)).mode & 0o777).toBe(0o700)
})

test("a damaged batch stops no other, and the server's last word on transcripts holds while it is away", async () => {
  const { diagnostics, environment, sent, path } = setUp()
  environment.config = { includeTranscript: false }
  await diagnostics.config()
  Object.assign(environment, { config: null, time: 2 * 3_600_000 })
  writeFileSync(path('queue', '0.json.gz'), 'rubbish')
  await diagnostics.endTurn(diagnostics.beginTurn({ conversationId: 'a' })!, { reason: 'error' })
  await diagnostics.uploadPending()
  expect(sent.map(({ reason, transcript }) => [reason, transcript])).toEqual([['error', undefined]])
  expect(readdirSync(path('queue'))).toEqual(['0.json.gz.damaged'])
})

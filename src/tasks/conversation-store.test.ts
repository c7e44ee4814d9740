/*
 * Exercises the conversation store through its methods, on real files in temporary folders.
 * `setUp` gives each test a folder, a clock that it can move and the list of warnings; its `open`
 * makes a further store on the same folder, which knows only what the files say, like a restarted
 * app. Several tests write, age or hold files directly, to bring about states that the store
 * itself would not produce.
 */
import { once } from 'node:events'
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { holdFile } from '../../test/support/hold-file.js'
import { startProgram } from '../../test/support/start-program.js'
import type { TranscriptItem } from '../shared/transcript.js'
import { makeConversationStore, makeTitle } from './conversation-store.js'

const folders: string[] = []
afterEach(() => {
  // `splice(0)` empties the list while handing out its folders, so no later test removes them
  // again.
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true, force: true })
})

function setUp(options: { listLimit?: number } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'conversations-'))
  folders.push(folder)
  // An object, so that a test can move the time of stores that are already open.
  const clock = { time: 1000 }
  const warnings: string[] = []
  const open = () =>
    makeConversationStore(folder, { now: () => clock.time, warn: (text) => warnings.push(text), ...options })
  return {
    folder,
    clock,
    warnings,
    open,
    store: open(),
    file: (id: string) => join(folder, 'conversations', `${id}.json`),
  }
}

/**
 * The id follows from the text: calling this again with the same text gives an equal item to
 * compare with.
 */
const said = (text: string, id = `u-${text}`): TranscriptItem => ({ id, kind: 'user', text })
const answered = (markdown: string): TranscriptItem => ({ id: `a-${markdown}`, kind: 'agent', markdown })

test('a later save keeps what its caller does not know', () => {
  const { store, clock } = setUp()
  const first = {
    id: 'a',
    items: [said('안녕')],
    vendor: 'claude' as const,
    model: 'opus',
    sessionId: 's1',
    projectId: 'p',
  }
  store.save({ ...first, pinned: true, tenantId: '7', tenantName: '테스트몰' })
  clock.time = 9000
  store.setTitle('a', '  매출   비교 ')
  // Vendor and model are left out here and become null, whereas the omitted session, project, pin
  // and shop keep their stored values.
  const { saved } = store.save({ id: 'a', items: [said('안녕'), answered('네')] })
  expect(saved).toBe(true)
  expect(store.load('a')).toEqual({
    id: 'a',
    vendor: null,
    model: null,
    modelName: null,
    sessionId: 's1',
    projectId: 'p',
    projectPath: null,
    pinned: true,
    tenantId: '7',
    tenantName: '테스트몰',
    pinnedAt: 1000,
    createdAt: 1000,
    updatedAt: 9000,
    customTitle: '매출 비교',
    title: '매출 비교',
    items: [said('안녕'), answered('네')],
  })
  // The empty name drops `customTitle`, and the title is made from the first message again.
  expect(store.setTitle('a', '')).toMatchObject({ ok: true, record: { title: '안녕', updatedAt: 9000 } })
  expect(store.load('a')).not.toHaveProperty('customTitle')
  // With the clock still at 9000, the check below could not tell whether moving a task touches
  // `updatedAt`.
  clock.time = 20_000
  store.setProject('a', 'p2', '/b')
  expect(store.list()).toMatchObject([{ id: 'a', projectId: 'p2', projectPath: '/b', updatedAt: 9000, count: 2 }])
})

test('a session stays with the folder that it ran in, for the day on which its task returns', () => {
  const { store } = setUp()
  const items = [said('안녕')]
  const session = () => {
    const { sessionId, sessionPath } = store.load('a')!
    return [sessionId, sessionPath]
  }
  store.save({ id: 'a', items, sessionId: 's1', projectId: 'p', projectPath: '/p' })
  store.setProject('a', null, null)
  // The task now has no project, so the session's folder differs from the project's and is stored
  // on its own.
  expect(session()).toEqual(['s1', '/p'])
  store.save({ id: 'a', items })
  store.setProject('a', 'q', '/q')
  expect(session()).toEqual(['s1', '/p'])
  store.setProject('a', 'p', '/p')
  // Session and project share `/p` again, so `sessionPath` is left out of the record.
  expect(session()).toEqual(['s1', undefined])
  // The agent of an open task keeps its folder after a move.
  store.save({ id: 'a', items, sessionId: 's2', sessionPath: '/p', projectId: null, projectPath: null })
  expect(session()).toEqual(['s2', '/p'])
})

test('a question that an earlier version has stored is no longer open', () => {
  const { store, file } = setUp()
  store.save({ id: 'a', items: [said('안녕')] })
  // Written past the store, because a save copies neither `status` nor `unseen` into the record.
  writeFileSync(file('a'), JSON.stringify({ ...store.load('a'), status: 'waiting', unseen: true }))
  const [listed] = store.list()
  expect(listed).toMatchObject({ id: 'a', title: '안녕' })
  expect(listed).not.toHaveProperty('status')
  expect(listed).not.toHaveProperty('unseen')
})

// Texts come before file names, and blank ones are skipped. In the second case the screen capture
// doesn't count as a name either, which leaves `가격표.xlsx`.
test.each([
  [[{ text: '' }, { text: '이 그림으로 부탁해' }], '이 그림으로 부탁해'],
  [[{ text: ' ', files: [{ name: '화면', screen: true }, { name: '가격표.xlsx' }] }], '가격표.xlsx'],
  [[{ text: '' }], '새 작업'],
])('the title of a conversation that begins without words: %j', (messages, title) => {
  const { store } = setUp()
  const items = messages.map((message, id) => ({ id: `${id}`, kind: 'user', ...message }) as TranscriptItem)
  store.save({ id: 'a', items })
  expect(store.load('a')?.title).toBe(title)
})

test('a conversation keeps its name when its first messages are no longer stored', () => {
  const { store } = setUp()
  const picture: TranscriptItem = { id: 'i1', kind: 'user', text: '', files: [{ name: '시안.png', source: null }] }
  // Each call saves the same id, so the title stored by the previous call takes part in choosing
  // the next one.
  const titleAfter = (...items: TranscriptItem[]) => {
    store.save({ id: 'a', items })
    return store.load('a')?.title
  }
  expect(titleAfter(picture)).toBe('시안.png')
  // `시안.png` equals the name of an attached file, so it gives way to the first words. The title
  // made of those words matches no file and stays, even when its message is gone.
  expect(titleAfter(picture, said('12월 행사 준비'))).toBe('12월 행사 준비')
  expect(titleAfter(said('쿠폰도'), said('고마워'))).toBe('12월 행사 준비')
})

test('a task gets a file with its first message, unless others depend on it', () => {
  const { store, folder } = setUp()
  const id = 'a'
  expect(store.save({ id, items: [answered('네')] })).toEqual({ saved: false })
  expect(store.save({ id, items: 'x' as never })).toEqual({ saved: false })
  // Such ids must be turned down by each method with its ordinary result, not with an exception.
  for (const bad of ['../evil', 'a/b', 'a.json', '', null as never]) {
    expect([store.save({ id: bad, items: [said('x')] }).saved, store.load(bad), store.remove(bad).ok]).toEqual([
      false,
      null,
      false,
    ])
  }
  // The refused saves haven't even created the `conversations` folder.
  expect(readdirSync(folder)).toEqual([])

  // Being isolated is enough to store a task without a message. The second save omits the
  // worktree's fields and must keep them.
  store.save({ id: 'apart', items: [], isolated: true, worktreePath: '/w', worktreeBranch: 'b', createOnly: true })
  store.save({ id: 'apart', items: [said('x')] })
  expect(store.load('apart')).toMatchObject({ isolated: true, worktreePath: '/w', worktreeBranch: 'b' })

  expect(store.ensureRecord({ id: 'root' })).toMatchObject({
    saved: true,
    record: { relationshipRoot: true },
  })
  store.save({ id: 'child', items: [], parentTaskId: 'root' })
  // The stored parent is `root`, and no later save may change it. Null is refused as well, since
  // only undefined counts as omitted.
  for (const parentTaskId of ['other', 'child', 4 as never, null as never]) {
    expect(store.save({ id: 'child', items: [said('x')], parentTaskId })).toEqual({ saved: false })
  }
  store.save({ id: 'child', items: [said('x')] })
  expect(store.load('child')?.parentTaskId).toBe('root')
  expect(store.save({ id: 'child', items: [said('y')], createOnly: true })).toEqual({ saved: false })
  expect(store.load('child')?.items).toEqual([said('x')])
})

test.each([
  ['  줄바꿈\n포함\t질문  ', '줄바꿈 포함 질문'],
  ['가'.repeat(80), `${'가'.repeat(59)}…`],
  [undefined, ''],
])('title of %j', (text, title) => expect(makeTitle(text)).toBe(title))

test('the list shows the files written last; the guards see all of them', () => {
  const { open, store, file, clock } = setUp({ listLimit: 2 })
  store.save({ id: 'old-child', items: [], parentTaskId: 'root', projectId: 'p', isolated: true })
  // Moves the file to the very end of the order, outside the window of two, where only the guards
  // should still find it.
  utimesSync(file('old-child'), 1, 1)
  for (const id of ['b', 'c', 'd']) {
    clock.time += 1000
    store.save({ id, items: [said(id)] })
    // File times are given in seconds: `b`, `c` and `d` get 2000, 3000 and 4000, so the order
    // doesn't depend on how fast the test runs.
    utimesSync(file(id), clock.time, clock.time)
  }
  expect(store.list().map((meta) => meta.id)).toEqual(['d', 'c'])
  // `extra` shows that an import keeps fields that a save would drop. With an `updatedAt` of 2 the
  // record must not push `d` or `c` out of the list, although it is written last.
  const record = { ...store.load('b')!, id: 'imported', updatedAt: 2, extra: 1 }
  expect([store.importRecord(record), store.importRecord(record)]).toEqual([
    { saved: true },
    { saved: false, exists: true },
  ])
  const again = open()
  expect(again.list().map((meta) => meta.id)).toEqual(['d', 'c'])
  expect(again.load('imported')).toEqual(record)
  // All three answers rest on `old-child`, which the list above doesn't show.
  expect([again.hasChildren('root'), again.hasIsolatedProject('p'), again.hasRelatedProject('p')]).toEqual([
    true,
    true,
    true,
  ])
  expect([again.hasChildren('b'), again.hasIsolatedProject('q'), again.hasRelatedProject('q')]).toEqual([
    false,
    false,
    false,
  ])
})

test('a damaged file is reported once, hides nothing, blocks what could orphan it, and is kept when replaced', async () => {
  const { store, open, file, folder, warnings } = setUp({ listLimit: 2 })
  store.save({ id: 'good', items: [said('안녕')] })
  // Invalid JSON counts as lasting damage, unlike a failed read, which may succeed the next time.
  writeFileSync(file('bad'), '{ not json')
  store.list()
  expect(store.list().map((meta) => meta.id)).toEqual(['good'])
  expect(warnings).toEqual([expect.stringMatching(/^\[conversations\] bad\.json 을 읽지 못해 건너뛰어요: ./)])
  expect(store.load('bad')).toBeNull()
  expect(store.setPinned('bad', true)).toEqual({ ok: false, error: '대화를 찾지 못했어요.' })
  expect(store.ensureRecord({ id: 'bad' })).toEqual({ saved: false })
  // The unreadable file might be a child of `x` or an isolated task of that project, so the guards
  // throw instead of answering false.
  expect(() => store.hasChildren('x')).toThrow('상위 작업을 변경할 수 없어요')
  expect(() => store.hasIsolatedProject('x')).toThrow('프로젝트를 목록에서 뺄 수 없어요')
  expect(readFileSync(file('bad'), 'utf8')).toBe('{ not json')
  expect(await open().readOlder()).toBe(1)

  store.save({ id: 'bad', items: [said('다시')] })
  // The replaced content is kept under a name that doesn't end in `.json`, so it is not taken for
  // a conversation. A leftover temporary file would show up here too.
  const kept = readdirSync(join(folder, 'conversations')).filter((name) => !name.endsWith('.json'))
  expect(kept.map((name) => readFileSync(join(folder, 'conversations', name), 'utf8'))).toEqual(['{ not json'])
  expect(store.load('bad')?.title).toBe('다시')
})

test('an app killed while it saves leaves a whole conversation', async () => {
  const { folder, open, file } = setUp()
  // The program alternates between 4000 items and 10 until it is killed. It reports ready after
  // the third save, so a whole file exists before the kill.
  const source = `
    import { makeConversationStore } from './conversation-store.js'
    const store = makeConversationStore(process.argv[2])
    for (let count = 1; ; count++) {
      store.save({ id: 'a', items: Array.from({ length: count % 2 ? 4000 : 10 }, (_, id) => ({ id, kind: 'user', text: '안녕하세요' })) })
      if (count === 3) process.stdout.write('ready')
    }`
  for (let round = 0; round < 5; round++) {
    const writer = startProgram(folder, { source, from: import.meta.dirname })
    await once(writer.stdout!, 'data')
    // The random delay lets the kill fall at a different point of a save in each round.
    await new Promise((done) => setTimeout(done, Math.random() * 20))
    writer.kill('SIGKILL')
    await once(writer, 'exit')
    // A partly written file would fail to parse or have another number of items.
    expect([10, 4000]).toContain(JSON.parse(readFileSync(file('a'), 'utf8')).items.length)
    expect(open().save({ id: 'a', items: [said('다음')] }).saved).toBe(true)
  }
})

test('a file that another program holds does not delay the list, and keeps its pin with the next save', () => {
  const { store, open, folder, file } = setUp()
  store.save({ id: 'a', pinned: true, items: [said('x')] })
  for (const path of [folder, join(folder, 'conversations')]) chmodSync(path, 0o755)
  const waits = holdFile(file('a'))
  const restarted = open()
  // The elements are evaluated in order, so `waits()` is asked after the list has been made. The
  // held file is left out meanwhile.
  expect([restarted.list(), waits()]).toEqual([[], 0])
  // The pin can only come from the stored record: had the save taken the file as missing, `pinned`
  // would be false.
  expect(restarted.save({ id: 'a', items: [said('y')] })).toMatchObject({ record: { pinned: true } })
  // No second file means that the held one wasn't set aside as damaged.
  expect(readdirSync(join(folder, 'conversations'))).toEqual(['a.json'])
})

test('an unchanged list of 5,000 conversations is not read again', async () => {
  const { open, file, folder } = setUp()
  mkdirSync(join(folder, 'conversations'))
  // Has no id, since the list takes it from the file's name.
  const text = JSON.stringify({ title: 'x', updatedAt: 1, items: [said('x')] })
  for (let count = 0; count < 5_000; count++) writeFileSync(file(`c-${count}`), text)
  // A listing is cached only if the folder's last change is more than 50 ms before the reading. An
  // old time makes sure of that.
  utimesSync(join(folder, 'conversations'), 1, 1)
  const store = open()
  // The older ones follow once the window stands.
  expect(store.list()).toHaveLength(100)
  await store.readOlder()
  // The fastest of nine runs keeps other load on the machine out of the comparison; `prepare` is
  // not timed.
  const fastest = (prepare: () => void) =>
    Math.min(
      ...Array.from({ length: 9 }, () => {
        prepare()
        const started = performance.now()
        expect(store.list()).toHaveLength(5_000)
        return performance.now() - started
      }),
    )
  const unchanged = fastest(() => {})
  // Setting the same time again still changes the folder's `ctime`, so its listing is made anew
  // with a `stat` of each file. The unchanged list must take less than a fifth of that.
  expect(unchanged).toBeLessThan(fastest(() => utimesSync(join(folder, 'conversations'), 1, 1)) / 5)
  writeFileSync(file('new'), text)
  expect(store.list().some((meta) => meta.id === 'new')).toBe(true)
})

test('a pinned conversation is listed however many newer ones there are', () => {
  const { store, file } = setUp({ listLimit: 1 })
  for (const id of ['pinned', 'old', 'new']) store.save({ id, pinned: id === 'pinned', items: [said(id)] })
  for (const id of ['pinned', 'old']) utimesSync(file(id), 1, 1)
  // Being asked for is not enough: `old` isn't pinned and `gone` has no file, so only `pinned`
  // joins the window of one.
  expect(store.list(['old', 'pinned', 'gone']).map(({ id }) => id)).toEqual(['new', 'pinned'])
})

/*
 * Runs folder validation, path containment and the project registry against real folders and links
 * in a temporary home. Each test calls `setUp` for a home of its own, and the registry keeps its
 * list in `projects.json` inside that home's data folder. Because the list lives on disk, `open`
 * can make another registry over the same file and see what the first one stored. The last test
 * takes this further and lets two separate processes write to one file.
 */
import { once } from 'node:events'
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { startProgram } from '../../test/support/start-program.js'
import { isInside, isInsideReal, makeProjectRegistry, sessionCwd, validateProjectPath } from './projects.js'

const folders: string[] = []
// `splice(0)` empties the list while handing over its entries, so no folder is removed a second
// time after a later test.
afterEach(() => {
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true, force: true })
})

function setUp() {
  // Validation returns real paths. If the temporary folder is itself reached through a link,
  // expected paths built from the unresolved name would not match.
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'home-')))
  folders.push(home)
  const at = (...parts: string[]) => join(home, ...parts)
  for (const folder of ['shop', 'shop/.hidden', 'app', '.config', 'data/inner'])
    mkdirSync(at(folder), { recursive: true })
  const clock = { time: 1000 }
  const userDataDir = at('data')
  // The clock advances with each reading, so a later `touch` gets a higher time than an earlier
  // one.
  const open = () => makeProjectRegistry(userDataDir, { home, now: () => clock.time++ })
  return { home, at, clock, userDataDir, open, projects: open() }
}

test('only folders that an agent may change become projects', () => {
  const { home, at, userDataDir } = setUp()
  writeFileSync(at('file'), '')
  symlinkSync(at('.config'), at('shop', 'settings'))
  // The temporary folder fails because it contains the home instead of lying in it.
  // `shop/settings` has a harmless name, but is judged by its target, `.config`.
  const cases: [unknown, string][] = [
    ['', '폴더 경로가 비어 있어요.'],
    ['dev/my-app', '절대 경로만 받아요.'],
    [at('none'), '폴더를 찾지 못했어요.'],
    [at('file'), '폴더만 프로젝트로 등록할 수 있어요.'],
    [tmpdir(), '홈 폴더 안의 폴더만 등록할 수 있어요.'],
    [home, '홈 폴더 자체는 프로젝트로 쓸 수 없어요. 그 안의 폴더를 골라 주세요.'],
    [at('data', 'inner'), '앱 설정 폴더는 프로젝트로 쓸 수 없어요.'],
    [at('shop', 'settings'), '홈의 숨김 설정 폴더(.으로 시작)는 프로젝트로 쓸 수 없어요.'],
  ]
  for (const [path, error] of cases)
    expect(validateProjectPath(path, { home, userDataDir })).toEqual({ ok: false, error })
  // Only a dot at the start of the path relative to the home is refused: `shop/.hidden` starts
  // with `shop`.
  expect(validateProjectPath(at('shop', '.hidden'), { home, userDataDir })).toEqual({
    ok: true,
    path: at('shop', '.hidden'),
  })
  // The sample's home lies inside its data folder.
  const mayUse = (userDataDir: string) => validateProjectPath(at('shop'), { home, userDataDir }).ok
  // With the parent as data folder, the home lies strictly inside it and `shop` is allowed. With
  // the home itself as data folder that exception doesn't apply, and `shop` counts as settings.
  expect([mayUse(at('..')), mayUse(home)]).toEqual([true, false])
})

test('a link that leads out of a project is outside it', () => {
  const { at } = setUp()
  symlinkSync(at('.config'), at('shop', 'way-out'))
  // Neither `new` nor `file.ts` exists: containment must also be decided for paths that are about
  // to be created.
  expect(isInsideReal(at('shop'), at('shop', 'new', 'file.ts'))).toBe(true)
  expect(isInsideReal(at('shop'), at('shop', 'way-out', 'new.txt'))).toBe(false)
  // What is written through this one makes a file that isn't there yet.
  symlinkSync('../.profile', at('shop', 'notes.txt'))
  symlinkSync('loop', at('shop', 'loop'))
  expect(['notes.txt', 'loop'].map((name) => isInsideReal(at('shop'), at('shop', name)))).toEqual([false, true])
  // Passing `false` excludes the folder itself. `..b` is an ordinary name that begins with two
  // dots, and `/ab` merely shares its first letters with `/a`.
  expect([isInside('/a', '/a'), isInside('/a', '/a', false), isInside('/a', '/a/..b'), isInside('/a', '/ab')]).toEqual([
    true,
    false,
    true,
    false,
  ])
})

test('projects keep their order: dragged ones first, then by last use, then as registered', () => {
  const { at, projects, open } = setUp()
  const shop = projects.add(at('shop'))
  const app = projects.add(at('app'))
  const events = projects.addFolder('  행사  ')
  if (!shop.ok || !app.ok || !events.ok) throw new Error('not registered')
  symlinkSync(at('shop'), at('link'))
  expect(projects.add(at('link'))).toEqual({ ok: true, existed: true, project: shop.project })
  const names = () =>
    open()
      .list()
      .map((project) => project.name)
  // Without an order or a last use the entries compare as equal, and the stable sort leaves them
  // as registered.
  expect(names()).toEqual(['shop', 'app', '행사'])
  projects.touch(app.project.id)
  expect(names()).toEqual(['app', 'shop', '행사'])
  // The places become 0 and 1. `app` has none, so it comes last although it was used most
  // recently.
  projects.setOrder([events.project.id, shop.project.id])
  expect(names()).toEqual(['행사', 'shop', 'app'])

  rmSync(at('shop'), { recursive: true })
  // Whether the folder exists is checked at each view, so the entry stays listed and can still be
  // removed.
  expect(projects.get(shop.project.id)).toMatchObject({ missing: true })
  expect([projects.remove(shop.project.id).ok, projects.remove(shop.project.id).ok]).toEqual([true, false])
  expect([projects.get('../x'), projects.touch('none')]).toEqual([null, null])
  expect([sessionCwd(events.project, '/w'), sessionCwd(app.project, '/w'), sessionCwd(null, '/w')]).toEqual([
    '/w',
    at('app'),
    '/w',
  ])
})

test('a list that cannot be read is kept beside the new one', () => {
  const { projects, userDataDir } = setUp()
  writeFileSync(join(userDataDir, 'projects.json'), '{broken')
  expect(projects.list()).toEqual([])
  for (let count = 0; count < 50; count++) expect(projects.addFolder(`분류 ${count}`).ok).toBe(true)
  expect(projects.addFolder('하나 더')).toEqual({ ok: false, error: '프로젝트는 50개까지 등록할 수 있어요.' })
  // Just one copy is expected: the first addition sets the broken file aside, and the other 49
  // find a readable list.
  const kept = readdirSync(userDataDir).filter((name) => name.startsWith('projects.json.'))
  expect(kept.map((name) => readFileSync(join(userDataDir, name), 'utf8'))).toEqual(['{broken'])
})

test('two running copies register projects at the same time', async () => {
  const { userDataDir, open } = setUp()
  const source = `
    import { makeProjectRegistry } from './projects.js'
    const projects = makeProjectRegistry(process.argv[2])
    process.stdin.once('data', () => {
      for (let count = 0; count < 20; count++) projects.addFolder('분류')
      process.exit()
    })
    process.stdout.write('ready')`
  const copies = [0, 1].map(() => startProgram(userDataDir, { source, from: import.meta.dirname }))
  // Both copies must be listening before either gets its signal, or one could finish before the
  // other starts and the writes would not overlap.
  await Promise.all(copies.map((copy) => once(copy.stdout!, 'data')))
  for (const copy of copies) copy.stdin!.write('go')
  await Promise.all(copies.map((copy) => once(copy, 'exit')))
  // Two times 20 stays below the limit of 50, so a lower count means that one copy overwrote an
  // entry of the other. Equal names don't merge, since categories have no path to compare.
  expect(open().list()).toHaveLength(40)
})

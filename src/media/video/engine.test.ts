/*
 * Drives the real installer end to end on Linux against a loopback server, with only the commands
 * of macOS and Windows swapped for ones that Linux has. The setup packs and serves an archive and
 * returns an engine whose user data, home and Windows font folder all lie in one temporary folder,
 * along with logs of the commands and requests. One test follows a successful install on both
 * platforms, the other checks that several kinds of failed install leave the previous folder as it
 * was.
 */
import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { ENGINE_VERSION } from '../../shared/video.js'
import { createVideoEngine, engineDir } from './engine.js'
import { type Run, run } from './run.js'

const PROGRAMS = { darwin: 'Shotcut.app/Contents/MacOS/melt', win32: 'Any/bin/melt.exe' }

/** A release on loopback whose archive starts the installed melt; tar and cp replace the disk image's tools. */
async function setUp(
  platform: keyof typeof PROGRAMS,
  { digest = undefined as string | undefined, file = 'good' } = {},
) {
  const home = mkdtempSync(join(tmpdir(), 'engine-'))
  // A "hollow" archive downloads and unpacks normally but has only `melt.txt`, so the install gets
  // as far as the search for melt and fails there.
  const program = join(home, 'content', file === 'hollow' ? `${PROGRAMS[platform]}.txt` : PROGRAMS[platform])
  mkdirSync(join(program, '..'), { recursive: true })
  // The installed program hands its arguments to the melt on the PATH, so the encoder trials
  // really render and the machine needs melt. The mode makes the script executable, and tar
  // carries it over.
  writeFileSync(program, '#!/bin/sh\nexec melt "$@"\n', { mode: 0o755 })
  await run('tar', ['-cf', join(home, 'archive'), '-C', join(home, 'content'), '.'])
  const archive = readFileSync(join(home, 'archive'))
  const requests: unknown[] = []
  const server = createServer(({ url }, response) => {
    requests.push(url)
    response.writeHead(file === 'missing' ? 404 : 200, { 'content-length': archive.length })
    // The header has already announced the full length, so ending after 100 bytes breaks the
    // transfer midway instead of giving an HTTP error.
    if (file === 'cut') response.write(archive.subarray(0, 100), () => response.destroy())
    else response.end(archive)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.close()
    rmSync(home, { recursive: true })
  })

  const calls: string[] = []
  const exec: Run = (command, values, options) => {
    // An encoder trial is logged by its codec, any other command by its program name. So `melt
    // --version` appears as `melt`.
    calls.push(values.find((value) => value.startsWith('vcodec=')) ?? basename(command))
    if (command === 'reg') return run('true', [])
    if (command === 'ditto') return run('mv', values)
    if (command !== 'hdiutil') return run(command, values, options)
    // The indexes follow the argument order in `extractDmg`: 5 is the mount point and 6 the image.
    // Moving the bundle out afterwards, in place of `ditto`, empties the mount folder, which the
    // closing `rmdir` requires.
    return values[0] === 'attach' ? run('tar', ['-xf', values[6]!, '-C', values[5]!]) : run('true', [])
  }
  const sha = digest ?? createHash('sha256').update(archive).digest('hex')
  const engine = createVideoEngine(home, {
    platform,
    arch: 'x64',
    release: {
      url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
      sha256: { macos: sha, win64: sha, winArm: '' },
    },
    exec,
    fontsDir: 'node_modules/pretendard/dist/public/static',
    homedir: home,
    env: { LOCALAPPDATA: home },
  })
  return { home, engine, calls, requests }
}

const onLinux = test.skipIf(process.platform !== 'linux')

onLinux.each([
  ['darwin', 'Library/Fonts', 'hdiutil ditto hdiutil melt vcodec=h264_videotoolbox'],
  ['win32', 'Microsoft/Windows/Fonts', 'tar melt.exe reg reg vcodec=h264_nvenc vcodec=h264_qsv vcodec=h264_amf'],
] as const)('installs once on %s and takes the first encoder that works', async (platform, fonts, steps) => {
  const { home, engine, calls, requests } = await setUp(platform)
  mkdirSync(join(home, fonts), { recursive: true })
  writeFileSync(join(home, fonts, 'Pretendard-Bold.otf'), 'mine')
  const stages = new Set<unknown>()
  // Two overlapping installs must share one run, hence the single request expected below.
  const [status] = await Promise.all([
    engine.install({ onProgress: ({ stage }) => stages.add(stage) }),
    engine.install(),
  ])
  expect(status).toMatchObject({
    ready: true,
    melt: join(engine.dir, PROGRAMS[platform]),
    encoder: { vcodec: 'libx264' },
  })
  // The set keeps the order of first appearance and drops the repeats that the download's rising
  // percentages cause.
  expect([...stages]).toEqual(['엔진 받기', '엔진 풀기', '글꼴 설치', '인코더 확인', '준비 완료'])
  expect([calls.join(' '), requests.length]).toEqual([`${steps} vcodec=libx264`, 1])
  expect(readdirSync(join(home, 'engines'))).toEqual([`mlt-${ENGINE_VERSION}`])
  // Two fonts in total: the user's own bold file stays untouched and only the regular one is
  // added.
  expect(readdirSync(join(home, fonts))).toHaveLength(2)
  expect(readFileSync(join(home, fonts, 'Pretendard-Bold.otf'), 'utf8')).toBe('mine')
})

onLinux.each([
  [{ digest: '0'.repeat(64) }, '무결성 확인에 실패'],
  [{ digest: '' }, '체크섬이 설정되지 않았어요'],
  [{ file: 'missing' }, '엔진 다운로드 실패: HTTP 404'],
  [{ file: 'cut' }, /terminated|fetch failed/],
  [{ file: 'hollow' }, 'melt 를 찾지 못했어요'],
])('an install with %j fails and leaves what was there', async (release, reason) => {
  const { home, engine } = await setUp('darwin', release)
  // This folder has no manifest, so it does not count as ready and the install goes ahead. The
  // file `old` shows whether it survives the failure.
  mkdirSync(engineDir(home), { recursive: true })
  writeFileSync(join(engine.dir, 'old'), '')
  await expect(engine.install()).rejects.toThrow(reason)
  expect([engine.status().ready, readdirSync(join(home, 'engines')).length, readdirSync(engine.dir)]).toEqual([
    false,
    1,
    ['old'],
  ])
})

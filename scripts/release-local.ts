// Makes a macOS release: `npm run release -- <version> [--no-upload]`. See docs/releasing.md.
import { randomInt } from 'node:crypto'
import {
  closeSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  openSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import semver from 'semver'
import { RELEASE_SETTINGS } from '../src/shared/product-constants.js'
import { mergeUpdateInfo, parseFeed } from './merge-update-info.js'
import { checkedLine, checkLocal, checkRemote } from './release-artifacts-check.js'
import { archiveName, archiveNames, artifactNames, BUILD_FOLDER, bucketObject, FEED, HISTORY } from './release-files.js'
import { type Signing, withSigning } from './release-keychain.js'
import { prepareRelease, readHistory, validateReleaseDocument } from './release-notes.js'
import { verifiedLine, verifyRelease } from './release-recovery.js'
import {
  APP_ROOT,
  createRun,
  ensure,
  orRefuse,
  PRODUCT_CONSTANTS,
  type ReleaseSettings,
  type Run,
  requireAddresses,
  requireSettings,
  runToEnd,
  sourceVersion,
  withTemporaryFolder,
} from './tooling.js'

/**
 * The state of one run, made once in main and handed to each step. Its temporary folder goes away
 * when the run ends, so whatever must outlast it is copied into the build folder.
 */
interface Release {
  version: string
  /**
   * A rehearsal builds but publishes nothing. A recovery builds nothing and publishes only the
   * feed and the history, for archives and a tag that are already there.
   */
  mode: 'release' | 'rehearsal' | 'recovery'
  root: string
  env: NodeJS.ProcessEnv
  settings: ReleaseSettings
  temporary: string
  run: Run
  log(line: string): void
  warn(line: string): void
}

const PUBLISHED_HISTORY = 'releases.json'
const APP_NOTES = 'app-release-notes.txt'
const GITHUB_NOTES = 'github-release-notes.md'
/**
 * The Intel app is unpacked into a folder without an architecture in its name.
 */
const BUILDS = [
  { arch: 'arm64', label: 'Apple Silicon', folder: 'mac-arm64' },
  { arch: 'x64', label: 'Intel', folder: 'mac' },
]
/**
 * Needed only for building, so a recovery runs without them.
 */
const BUILD_SETTINGS = [
  'appId',
  'cloudProject',
  'certificateSecret',
  'certificatePasswordSecret',
  'notaryKeySecret',
  'notaryKeyIdSecret',
  'notaryIssuerSecret',
] as const

/**
 * Without a name this is the build folder itself, as join ignores empty parts.
 */
const built = ({ root }: Release, name = '') => join(root, BUILD_FOLDER, name)
/**
 * Gives both dmg files, both zips, then the four block maps, each group sorted, so arm64 comes
 * before x64. A name like x.zip.blockmap ends only in .blockmap and so appears once.
 */
const uploadOrder = (version: string) =>
  ['.dmg', '.zip', '.blockmap'].flatMap((ending) =>
    artifactNames(version)
      .filter((name) => name.endsWith(ending))
      .sort(),
  )

/** Reads of published files must bypass all caches. */
const fetchFresh = (url: string, options: RequestInit = {}) =>
  fetch(`${url}?cb=${randomInt(2 ** 32)}`, { ...options, signal: AbortSignal.timeout(60_000) })

/**
 * Reads through the public download address and not through gcloud, so it sees what a customer's
 * app would get.
 */
async function readPublished({ settings }: Release, name: string) {
  const response = await fetchFresh(`${settings.downloadBase}/${name}`)
  ensure(response.ok, `${name}: HTTP ${response.status}`)
  return response.text()
}

const describeObject = ({ run, settings }: Release, name: string, field: string) =>
  run('gcloud', ['storage', 'objects', 'describe', bucketObject(settings.bucket, name), `--format=value(${field})`])

/** Fails if the object's generation has changed, which means another release was published meanwhile. */
const upload = ({ run, settings }: Release, path: string, name: string, generation: string, ...options: string[]) =>
  run('gcloud', [
    'storage',
    'cp',
    path,
    bucketObject(settings.bucket, name),
    `--if-generation-match=${generation}`,
    ...options,
  ])

/**
 * Settles the mode from the option and the environment together. It starts no program, so a
 * mistake here costs nothing.
 */
function readArguments(values: string[], env: NodeJS.ProcessEnv): Pick<Release, 'version' | 'mode'> {
  const [version, option] = values
  const usage = `사용법은 npm run release -- <버전> [--no-upload] 입니다. 정본 편집: ${HISTORY}`
  ensure(version && values.length <= 2, usage)
  // An empty variable counts as unset.
  const resume = env.WRENFIELD_RELEASE_RESUME || '0'
  ensure(resume === '0' || resume === '1', 'WRENFIELD_RELEASE_RESUME은 0 또는 1이어야 합니다.')
  if (option === undefined) return { version, mode: resume === '1' ? 'recovery' : 'release' }
  ensure(option === '--no-upload', `임의 릴리즈 노트 인자는 받지 않습니다. 정본 편집: ${HISTORY}`)
  ensure(resume === '0', '복구 모드에는 --no-upload를 함께 사용할 수 없습니다.')
  return { version, mode: 'rehearsal' }
}

/**
 * The generations are noted before the long build. The uploads at the end are conditional on them,
 * so a release published by somebody else in between makes them fail instead of being overwritten.
 */
async function readGenerations(release: Release) {
  const feed = await describeObject(release, FEED, 'generation')
  const history = await describeObject(release, PUBLISHED_HISTORY, 'generation')
  const advice = 'generation이 숫자가 아닙니다. gcloud 실행 환경을 확인하세요.'
  // gcloud may print other text along with the value; a generation polluted that way would only
  // fail at the upload, after the build.
  ensure(/^\d+$/.test(feed), `업데이트 정보 ${advice}`)
  ensure(/^\d+$/.test(history), `릴리즈 이력 ${advice}`)
  // gh is first needed after the archives are uploaded, when a missing login would stop the
  // release half-way.
  await orRefuse('gh 로그인이 필요합니다.', () => release.run('gh', ['auth', 'status']))
  return { feed, history }
}

/**
 * Combines the repository's history with the published one and writes the results into the
 * temporary folder: the history is uploaded in publish, the app notes go into both builds, and the
 * GitHub notes become the text of the release page.
 */
async function prepareNotes(release: Release) {
  const { version, root, temporary, settings } = release
  const remote = join(temporary, 'releases.remote.json')
  writeFileSync(
    remote,
    await orRefuse('기존 릴리즈 노트를 조회하지 못했습니다.', () => readPublished(release, PUBLISHED_HISTORY)),
  )
  const outputs = {
    output: join(temporary, 'release-artifacts.json'),
    history: join(temporary, PUBLISHED_HISTORY),
    appNotes: join(temporary, APP_NOTES),
    githubNotes: join(temporary, GITHUB_NOTES),
  }
  await orRefuse('릴리즈 노트 정본과 원격 이력을 확인하세요.', () =>
    prepareRelease({ version, source: join(root, HISTORY), remote, ...outputs }, settings.downloadBase),
  )
  release.log(`   릴리즈 노트: v${version}`)
}

/**
 * Untracked files count as changes too, since a build could pick them up. Called before and after
 * the build, so that both results can be compared.
 */
async function readCleanCommit({ run }: Release) {
  ensure(!(await run('git', ['status', '--porcelain'])), '커밋하지 않은 변경이 있습니다.')
  return run('git', ['rev-parse', 'HEAD'])
}

async function checkRepository({ version, mode, root, run, settings, log }: Release, commit: string) {
  const git = (...values: string[]) => run('git', values)
  // Brings origin/main up to date first; the comparison below would otherwise use an old position.
  await git('fetch', 'origin', '--prune')
  // Recovery needs the tag to exist, so it verifies the release and returns before the checks that
  // forbid one.
  if (mode === 'recovery') {
    const verify = () => verifyRelease(version, { cwd: root, run, bucket: settings.bucket })
    return log(verifiedLine(await orRefuse('기존 배포 산출물 검증 실패', verify)))
  }
  ensure(commit === (await git('rev-parse', 'origin/main')), 'origin/main과 같은 커밋에서만 배포합니다.')
  ensure(!(await git('ls-remote', '--tags', 'origin', `refs/tags/v${version}`)), '이미 배포 태그가 있습니다.')
  // A tag that exists only locally would make "git tag" fail in publishTag, after the uploads.
  ensure(!(await git('tag', '--list', `v${version}`)), '로컬에 같은 태그가 있습니다.')
}

async function checkVersion(release: Release) {
  const { version, mode } = release
  ensure(sourceVersion(release.root) === version, `package.json 버전이 ${version} 이 아닙니다.`)
  const feed = await orRefuse('현재 배포 버전을 조회하지 못했습니다.', async () =>
    parseFeed(await readPublished(release, FEED)),
  )
  ensure(feed.version, '업데이트 정보에 버전이 없습니다.')
  const published = String(feed.version)
  // Recovery also accepts the published version itself, because an earlier run may have stopped
  // between the feed and the history. With 1.0.0 published, 1.1.0 passes in any mode; with 1.1.0
  // published, only in recovery.
  const isNewer = semver.gt(version, published) || (mode === 'recovery' && version === published)
  ensure(isNewer, `버킷의 현재 버전 ${published} 보다 새 버전만 배포할 수 있습니다.`)
  release.log(`   버킷 현재 ${published} → 새 버전 ${version}`)
}

/**
 * Builds one architecture with its output in a log file, masks that log whatever the result, and
 * then sets the build's feed aside for checkBuilds.
 */
async function buildOne(release: Release, { env, mask }: Signing, { arch, label }: (typeof BUILDS)[number]) {
  const logFile = built(release, `build-${arch}.log`)
  const notes = `-c.releaseInfo.releaseNotesFile=${join(release.temporary, APP_NOTES)}`
  // Readable by the owner only, because the log can hold secrets until it is masked.
  const output = openSync(logFile, 'w', 0o600)
  // The log outlasts the run, also one that is interrupted.
  const maskLog = () => writeFileSync(logFile, mask(readFileSync(logFile, 'utf8')))
  // If the process exits during the build, the log is still masked.
  process.once('exit', maskLog)
  const status = await runToEnd('npm', ['run', 'dist:mac', '--', `--${arch}`, notes], {
    cwd: release.root,
    env,
    stdio: ['ignore', output, output],
  })
  closeSync(output)
  process.off('exit', maskLog)
  maskLog()
  // Read again after masking, so the 40 lines shown carry no secrets.
  if (status !== 0) release.warn(readFileSync(logFile, 'utf8').trimEnd().split('\n').slice(-40).join('\n'))
  ensure(status === 0, `${label} 빌드 실패`)
  // Each build writes its feed under the same name, so it must be copied before the next build
  // replaces it.
  copyFileSync(built(release, FEED), built(release, `latest-mac-${arch}.yml`))
  for (const kind of ['dmg', 'zip']) {
    const archive = built(release, archiveName(release.version, arch, kind))
    ensure(existsSync(archive), `${label} 빌드 뒤 ${archive} 이 없습니다.`)
  }
}

/**
 * Judges both builds together, after the second has ended. It merges the two feeds into the one to
 * be published, then checks the apps and the archives against it.
 */
async function checkBuilds(release: Release) {
  const { version, run, log } = release
  const feed = mergeUpdateInfo(BUILDS.map(({ arch }) => readFileSync(built(release, `latest-mac-${arch}.yml`), 'utf8')))
  writeFileSync(built(release, FEED), feed)
  for (const { folder } of BUILDS) {
    const app = built(release, `${folder}/Wrenfield.app`)
    ensure(existsSync(app), `${app} 이 없습니다. 빌드 로그를 확인하세요.`)
    // Checks the ticket attached to the app; the next line asks whether macOS would let the app
    // start.
    await orRefuse(`${app} 에 공증 티켓이 없습니다.`, () => run('xcrun', ['stapler', 'validate', app]))
    await orRefuse(`${app} Gatekeeper 판정 실패`, () => run('spctl', ['--assess', '--type', 'execute', app]))
  }
  const merged = parseFeed(feed)
  ensure(merged.version === version, `latest-mac.yml 버전이 ${version} 이 아닙니다.`)
  await orRefuse('빌드 산출물이 업데이트 정보와 맞지 않습니다.', () => {
    checkLocal(feed, built(release), version)
    // A missing block map would stop the uploads half-way, and cost the version number.
    for (const name of artifactNames(version)) statSync(built(release, name))
  })
  log(checkedLine('local'))
  log(`   latest-mac.yml: zip ${merged.files?.filter(({ url }) => url.endsWith('.zip')).length}개 (arm64·x64)`)
  for (const name of archiveNames(version)) log(`   ${BUILD_FOLDER}/${name}`)
}

/**
 * Goes from the cheapest check to the dearest: the notary tool, the tests, then the signed builds.
 * The secrets are fetched only once the tests have passed.
 */
async function testAndBuild(release: Release) {
  const { root, env, run, log } = release
  await orRefuse('Xcode 명령줄 도구(notarytool)가 필요합니다: xcode-select --install', () =>
    run('xcrun', ['--find', 'notarytool']),
  )
  log('== 2/8 테스트')
  const tested = await runToEnd('npm', ['test'], {
    cwd: root,
    env: { ...env, VITEST_MAX_WORKERS: '2' },
    stdio: ['ignore', 'ignore', 'inherit'],
  })
  ensure(tested === 0, '테스트 실패')
  log('   통과')
  log(await run('npm', ['run', '--silent', 'engine:prepare']))

  log('== 3/8 서명·공증 자격 꺼내기 (Secret Manager → 임시 폴더)')
  // The signing environment is valid only inside this callback. The checks of the builds need no
  // secrets, so they run after the keychain is gone.
  await withSigning(release, async (signing) => {
    log('   준비됨')
    log('== 4/8 빌드 (arm64 + Intel, 서명 → 공증 → 스테이플)')
    // An app folder left by an earlier run could otherwise pass the checks in place of the new
    // one.
    for (const { folder } of BUILDS) rmSync(built(release, folder), { recursive: true, force: true })
    // The folder must exist before the first build, as its log is opened there.
    mkdirSync(built(release), { recursive: true })
    // One after the other, because both write the same feed file.
    for (const build of BUILDS) await buildOne(release, signing, build)
  })
  await checkBuilds(release)
}

/**
 * Recovery needs the tag and its release page. So a failure here reports the remaining steps, and keeps the page's
 * text.
 */
async function publishTag(release: Release, tag: string, commit: string) {
  // Relative to the project folder, where the commands run, so the printed version can be pasted
  // there.
  const notes = `${BUILD_FOLDER}/${GITHUB_NOTES}`
  copyFileSync(join(release.temporary, GITHUB_NOTES), built(release, GITHUB_NOTES))
  // The tag names the commit that was checked, not HEAD, which may have moved. --no-sign overrides
  // a Git setting that would sign it.
  const steps: [command: string, ...values: string[]][] = [
    ['git', 'tag', '--no-sign', tag, commit],
    ['git', 'push', 'origin', `refs/tags/${tag}`],
    ['gh', 'release', 'create', tag, '--verify-tag', '--title', tag, '--notes-file', notes],
  ]
  for (const [index, [command, ...values]] of steps.entries()) {
    try {
      await release.run(command, values)
    } catch (error) {
      release.warn('산출물은 모두 올라갔습니다. 원인을 고친 뒤 아래 명령으로 마치세요:')
      // Starts with the failed step: if the push fails, the push and the page are printed, but not
      // the tag, which exists by then.
      for (const step of steps.slice(index)) release.warn(`   ${step.join(' ')}`)
      release.warn(`   WRENFIELD_RELEASE_RESUME=1 npm run release -- ${release.version}`)
      throw error
    }
  }
}

/** In this order, so that a stop at any point leaves no feed that names a missing file. */
async function publish(release: Release, commit: string, generations: { feed: string; history: string }) {
  const { version, mode, temporary, settings, run, log } = release
  const tag = `v${version}`
  log('== 5/8 릴리스 노트 갱신')
  log(`   releases.json: ${tag}`)

  log('== 6/8 버킷 업로드')
  // A recovery has verified the archives, the tag and the page in checkRepository, so it goes
  // straight to the feed.
  if (mode === 'release') {
    for (const name of uploadOrder(version)) {
      // Generation 0 means that the object must not exist yet, so a published archive is never
      // overwritten. The version in the name allows caching for a year.
      await upload(release, built(release, name), name, '0', '--cache-control=public,max-age=31536000,immutable')
    }
    await publishTag(release, tag, commit)
  }
  // The feed and the history keep their names from release to release, so a cached copy would hide
  // the new version.
  const uncached = '--cache-control=no-cache,max-age=0'
  // From here on apps can see the release, so the archives, the tag and the page must be in place
  // already.
  await upload(release, built(release, FEED), FEED, generations.feed, uncached)

  log('== 7/8 릴리스 노트 업로드')
  const history = join(temporary, PUBLISHED_HISTORY)
  await upload(release, history, PUBLISHED_HISTORY, generations.history, uncached, '--content-type=application/json')
  log(`   ${settings.downloadBase}/${PUBLISHED_HISTORY} (다운로드 페이지가 이 파일을 읽습니다)`)
  // Reads the feed back from the public address, so the checks cover what was really published and
  // not the local file.
  const feed = await orRefuse('배포된 업데이트 정보를 조회하지 못했습니다.', () => readPublished(release, FEED))
  ensure(parseFeed(feed).version === version, '배포 버전 확인 실패')
  await orRefuse('업데이트 정보가 가리키는 파일을 내려받을 수 없습니다. 버킷을 확인하세요.', () =>
    checkRemote(feed, settings.downloadBase, version, fetchFresh),
  )
  log(checkedLine('remote'))
  log(`   배포 확인: ${settings.downloadBase}/${FEED} = ${version}`)

  log('== 8/8 태그 확인')
  // With --exit-code git fails when no tag matches, where it would otherwise succeed with empty
  // output.
  await run('git', ['ls-remote', '--exit-code', '--tags', 'origin', `refs/tags/${tag}`])
  log(`   ${tag}`)
}

/** Why the bucket can't be trusted with the only copy yet; null when it can. */
async function reasonToKeepBuild(release: Release) {
  // Compares sizes file by file and stops at the first doubt. A failed query counts as a doubt and
  // not as an error, since the release is already out.
  for (const name of uploadOrder(release.version)) {
    const path = built(release, name)
    let size: number
    try {
      size = statSync(path).size
    } catch {
      return `${existsSync(path) ? '로컬 크기 확인 실패' : '로컬 파일 없음'}: ${path}`
    }
    const stored = await describeObject(release, name, 'size').catch(() => null)
    if (stored === null) return `버킷 확인 실패: ${name}`
    // Must come before the conversion, because Number turns an empty answer into 0.
    if (!/^\d+$/.test(stored)) return `버킷 크기 형식 오류: ${name}`
    if (Number(stored) !== size) return `크기 불일치: ${name} (로컬 ${size}, 버킷 ${stored})`
  }
  return null
}

/**
 * By now the release is published, so problems here end as warnings, and the build folder stays
 * whenever the bucket could not be confirmed.
 */
async function removeBuild(release: Release) {
  const { log, warn } = release
  log('== 정리: 버킷 확인 후 release/ 삭제')
  const reason = await reasonToKeepBuild(release)
  if (reason) {
    warn(`경고: ${reason} — release/를 지우지 않습니다.`)
    return warn('경고: 버킷 확인이 끝나지 않아 release/를 남겨 둡니다.')
  }
  try {
    rmSync(built(release), { recursive: true })
    log('   release/ 정리됨 (버킷 확인 완료)')
  } catch {
    warn('경고: release/ 삭제 실패 — 직접 지워주세요.')
  }
}

/**
 * The second argument replaces the project folder, environment, settings and output, which lets a
 * caller run the procedure elsewhere. Errors reject the returned promise after the temporary
 * folder has been dealt with.
 */
export async function main(
  values: string[],
  {
    root = APP_ROOT,
    env = process.env,
    settings = RELEASE_SETTINGS,
    constants = PRODUCT_CONSTANTS,
    log = console.log,
    warn = console.warn,
  } = {},
) {
  const { version, mode } = readArguments(values, env)
  // Missing values are refused before the first program runs.
  requireSettings(['bucket', 'downloadBase', ...(mode === 'recovery' ? [] : BUILD_SETTINGS)], settings)
  if (mode !== 'recovery') requireAddresses(constants)
  await withTemporaryFolder('wrenfield-release-', async (temporary) => {
    const run = createRun({ cwd: root, env })
    const release: Release = { version, mode, root, env, settings, temporary, run, log, warn }

    log('== 1/8 안전 확인')
    await orRefuse(`${HISTORY}을 확인하세요.`, () =>
      validateReleaseDocument(readHistory(join(root, HISTORY)), { version }),
    )
    // Null marks a rehearsal, which ends below before anything is published.
    const generations = mode === 'rehearsal' ? null : await readGenerations(release)
    await prepareNotes(release)
    // A rehearsal has no commit, so the repository checks are skipped and a changed working tree
    // is allowed.
    const commit = mode === 'rehearsal' ? '' : await readCleanCommit(release)
    if (commit) await checkRepository(release, commit)
    // Runs in all modes, so even a rehearsal must have a version newer than the published one.
    await checkVersion(release)

    if (mode !== 'recovery') await testAndBuild(release)
    else log('== 복구: 검증된 기존 산출물을 사용하며 빌드·서명·산출물 업로드·태그 생성을 건너뜁니다.')
    if (!generations) return log('== --no-upload: 여기서 끝냅니다. release/ 에 산출물이 있습니다.')

    // The tests and both builds read the working tree, which takes an hour or more.
    ensure((await readCleanCommit(release)) === commit, '빌드하는 동안 커밋이 바뀌었습니다.')
    await publish(release, commit, generations)
    // Comes last, because it may delete the only local copy of the archives.
    await removeBuild(release)
    log('끝. 고객 앱은 다음 실행 때 업데이트 버튼이 뜹니다.')
  })
}

// Verifies that repository, tag, GitHub release, build folder and bucket still describe one half-published release.
// It only reads.
import { lstatSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseFeed } from './merge-update-info.js'
import { archiveNames, artifactNames, BUILD_FOLDER, bucketObject, FEED, HISTORY } from './release-files.js'
import type { ReleaseHistory } from './release-notes.js'
import { createRun, ensure, hashFile, type Run, readJson, requireSettings, sourceVersion } from './tooling.js'

/** All that may have changed since the tag. */
export const RECOVERY_FILES = [
  'scripts/release-local.ts',
  'scripts/release-recovery.ts',
  'scripts/release-local.test.ts',
  'docs/releasing.md',
]

type Fields = Record<string, unknown>

/** Compares the bucket's description of an object with the storage tool's hashes of the local file. */
export function verifyMetadata(name: string, size: number, remote: Fields, hashes: Fields[]) {
  // `String` lets a number or a text pass alike, while a missing generation becomes `undefined`
  // and fails the pattern.
  ensure(/^\d+$/.test(String(remote.generation)), `${name}: 원격 generation 형식 오류`)
  ensure(Number(remote.size) === size, `${name}: 원격 파일 크기 불일치`)
  const local = hashes[0]
  // With more than one record it would be unclear which file was hashed, and another digest format
  // couldn't be compared as text.
  ensure(hashes.length === 1 && local?.digest_format === 'base64', `${name}: 로컬 해시 형식 오류`)
  const crc = remote.crc32c_hash
  // A CRC32C has four bytes, which are six base64 characters and `==`. Without the pattern, two
  // missing values would count as equal.
  ensure(/^[A-Za-z0-9+/]{6}==$/.test(String(crc)) && crc === local.crc32c_hash, `${name}: 원격 CRC32C 불일치`)
  // Cloud Storage keeps no MD5 for composite objects, so its absence is accepted.
  ensure(!remote.md5_hash || remote.md5_hash === local.md5_hash, `${name}: 원격 MD5 불일치`)
}

async function verifyTag(tag: string, run: Run) {
  const git = (...values: string[]) => run('git', values)
  ensure(!(await git('status', '--porcelain')), '커밋하지 않은 변경이 있습니다.')
  // `^{commit}` leads from an annotated tag to its commit; a lightweight tag gives the same commit
  // directly.
  const commit = await git('rev-parse', `${tag}^{commit}`)
  ensure(/^[0-9a-f]{40}$/.test(commit), '태그 커밋 형식 오류')
  // Git answers this question with its exit status, so there is no output to compare.
  for (const branch of ['origin/main', 'HEAD']) await git('merge-base', '--is-ancestor', commit, branch)

  const [plain, peeled] = [`refs/tags/${tag}`, `refs/tags/${tag}^{}`]
  const listed = (await git('ls-remote', '--tags', 'origin', plain, peeled))
    .split('\n')
    .map((line) => line.split(/\s+/))
  const hashOf = (ref: string) => listed.find(([, name]) => name === ref)?.[0]
  // For an annotated tag the plain ref holds the hash of the tag object, and only the peeled one
  // holds the commit. A lightweight tag has no peeled ref, hence the fallback.
  ensure((hashOf(peeled) ?? hashOf(plain)) === commit, '원격 태그와 로컬 태그가 다릅니다.')

  // An empty diff splits into one empty string, which the filter removes.
  const changed = (await git('diff', '--name-only', commit, 'HEAD')).split('\n').filter(Boolean)
  ensure(
    changed.every((path) => RECOVERY_FILES.includes(path)),
    '태그 이후 앱 소스가 변경됐습니다.',
  )
  const page = JSON.parse(await run('gh', ['release', 'view', tag, '--json', 'tagName,isDraft,isPrerelease']))
  ensure(page.tagName === tag && !page.isDraft && !page.isPrerelease, '공개 GitHub 릴리즈가 없습니다.')
  return commit
}

function verifyFeed(version: string, cwd: string) {
  const feed = parseFeed(readFileSync(join(cwd, BUILD_FOLDER, FEED), 'utf8'))
  const { files } = feed
  // The count catches additional entries, which the search by name below would let pass.
  ensure(
    feed.version === version && Array.isArray(files) && files.length === 4,
    '업데이트 피드 버전 또는 파일 수 불일치',
  )
  const entryOf = (name?: string) => files.find(({ url }) => url === name)
  ensure(archiveNames(version).every(entryOf), '업데이트 피드 파일 목록 불일치')
  const primary = entryOf(feed.path)
  // The feed names one file at its top level as well. It must be a ZIP from the list, with the
  // same hash in both places.
  ensure(primary?.url.endsWith('.zip') && primary.sha512 === feed.sha512, '업데이트 피드 기본 파일 불일치')
  const history: ReleaseHistory = readJson(join(cwd, HISTORY))
  const release = history.releases.find((entry) => entry.version === version)
  // The notes are joined just as `createReleaseArtifacts` joins them for the app.
  ensure(release && feed.releaseNotes === release.notes.join('\n'), '업데이트 피드 릴리즈 노트 불일치')
  return entryOf
}

export async function verifyRelease(version: string, options: { cwd?: string; run?: Run; bucket?: string } = {}) {
  // Stricter than the history's own pattern: a version with a suffix, such as `1.0.0-beta.1`, is
  // refused.
  ensure(/^\d+\.\d+\.\d+$/.test(version), '버전 형식 오류')
  const { cwd = process.cwd(), run = createRun({ cwd }), bucket = requireSettings(['bucket']).bucket } = options
  const commit = await verifyTag(`v${version}`, run)
  ensure(sourceVersion(cwd) === version, '로컬 앱 버전 불일치')
  const entryOf = verifyFeed(version, cwd)

  const storage = async (...values: string[]) =>
    JSON.parse(await run('gcloud', ['storage', ...values, '--format=json']))
  const names = artifactNames(version)
  for (const name of names) {
    const path = join(cwd, BUILD_FOLDER, name)
    // `lstat` doesn't follow a symbolic link, so a link in the build folder is refused even if its
    // target is a regular file.
    const file = lstatSync(path)
    ensure(file.isFile() && file.size > 0, `${name}: 로컬 일반 파일이 아닙니다.`)
    const remote = await storage('objects', 'describe', bucketObject(bucket, name))
    verifyMetadata(name, file.size, remote, await storage('hash', path))
    const entry = entryOf(name)
    // An artifact that the feed doesn't list is compared with the bucket only.
    if (!entry) continue
    // The size is compared first, so a file of the wrong size isn't read for its hash.
    const isListed = entry.size === file.size && entry.sha512 === (await hashFile(path, 'sha512', 'base64'))
    ensure(isListed, `${name}: 피드 SHA512 또는 크기 불일치`)
  }
  return { version, commit, artifacts: names.length }
}

export const verifiedLine = ({ version, artifacts, commit }: Awaited<ReturnType<typeof verifyRelease>>) =>
  `복구 검증 완료: v${version}, ${artifacts}개 산출물, 태그 ${commit}`

/**
 * A missing argument becomes an empty version, which fails the format check.
 */
export async function main([version = '']: string[]) {
  console.log(verifiedLine(await verifyRelease(version)))
}

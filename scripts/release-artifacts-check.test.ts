/*
 * Runs merged feeds through the merge and the remote check, with a request function that returns a
 * bare status so that no network is used. The merged feed built once at the top serves both tests.
 */
import { expect, test } from 'vitest'
import { parse } from 'yaml'
import { mergeUpdateInfo } from './merge-update-info.js'
import { checkRemote } from './release-artifacts-check.js'

const feed = (arch: string, version = '1.2.3') => `version: ${version}
files:
  - { url: Wrenfield-${version}-mac-${arch}.zip, size: 5 }
  - { url: Wrenfield-${version}-mac-${arch}.dmg, size: 5 }
path: ${arch}
releaseDate: '2026-02-01T10:00:00.000Z'
`
/**
 * The x64 feed comes twice, so the four files expected below also show that a duplicate adds no
 * entries.
 */
const merged = mergeUpdateInfo([feed('arm64'), feed('x64'), feed('x64')])

test('feeds of one version merge, and the date stays a text for every reader', () => {
  // YAML 1.1 reads an unquoted timestamp as a date, so getting text back proves that the merge
  // keeps the quotes.
  const read = parse(merged, { version: '1.1' })
  expect(Object.keys(read)).toEqual(['version', 'files', 'path', 'releaseDate'])
  expect(read).toMatchObject({ path: 'arm64', releaseDate: '2026-02-01T10:00:00.000Z', files: { length: 4 } })
  expect(() => mergeUpdateInfo([feed('arm64'), feed('x64', '1.2.4')])).toThrow('합칠 수 없습니다: 1.2.3, 1.2.4')
})

test.each([
  [feed('x64'), '1.2.3', 200, '업데이트 정보에 Wrenfield-1.2.3-mac-arm64.zip 이 없습니다.'],
  [merged, '1.2.4', 200, '업데이트 정보 버전이 1.2.4 이 아닙니다: 1.2.3'],
  [merged, '1.2.3', 404, 'Wrenfield-1.2.3-mac-arm64.zip 을 내려받을 수 없습니다(HTTP 404).'],
  [merged, '1.2.3', 200, 'Wrenfield-1.2.3-mac-arm64.zip 크기가 업데이트 정보와 다릅니다(버킷 0, 정보 5).'],
])('a published feed is refused (%#)', async (text, version, status, message) => {
  // The response has no content-length, so a status of 200 still fails: the missing header counts
  // as 0, against 5 in the feed.
  await expect(
    checkRemote(text, 'https://d.test', version, async () => new Response(null, { status })),
  ).rejects.toThrow(message)
})

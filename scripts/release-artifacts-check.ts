// Checks that a feed points at the four archives of a release, and that they have the sizes it claims.
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { parseFeed } from './merge-update-info.js'
import { archiveNames } from './release-files.js'
import { ensure } from './tooling.js'

export const checkedLine = (mode: string) => `   산출물 확인(${mode}): zip·dmg 4개`

/**
 * Both checks start here, so a wrong version or a missing entry is refused before any file or
 * address is looked at.
 */
export function expectedFiles(feedText: string, version: string) {
  const feed = parseFeed(feedText)
  ensure(String(feed.version) === version, `업데이트 정보 버전이 ${version} 이 아닙니다: ${feed.version}`)
  // Without a file list the map is empty, and the first archive name fails below.
  const sizes = new Map(feed.files?.map(({ url, size }) => [url, size]))
  return archiveNames(version).map((name) => {
    // A missing entry becomes 0, which the next check refuses together with negative and
    // fractional sizes.
    const size = sizes.get(name) ?? 0
    ensure(Number.isSafeInteger(size) && size > 0, `업데이트 정보에 ${name} 이 없습니다.`)
    return { name, size }
  })
}

export function checkLocal(feedText: string, folder: string, version: string) {
  for (const { name, size } of expectedFiles(feedText, version)) {
    // Only a missing file gives undefined here; other errors, such as a denied permission, still
    // throw.
    const file = statSync(join(folder, name), { throwIfNoEntry: false })
    ensure(file, `${join(folder, name)} 이 없습니다.`)
    ensure(file.size === size, `${name} 크기가 업데이트 정보와 다릅니다(파일 ${file.size}, 정보 ${size}).`)
  }
}

export async function checkRemote(
  feedText: string,
  base: string,
  version: string,
  request: (url: string, options: RequestInit) => Promise<Response> = fetch,
) {
  for (const { name, size } of expectedFiles(feedText, version)) {
    // HEAD asks for the size without downloading the archive.
    const { status, headers } = await request(`${base}/${name}`, { method: 'HEAD' })
    ensure(status === 200, `${name} 을 내려받을 수 없습니다(HTTP ${status}).`)
    // A missing header gives Number(null), which is 0 and can't match, since expected sizes are
    // above 0.
    const length = Number(headers.get('content-length'))
    ensure(length === size, `${name} 크기가 업데이트 정보와 다릅니다(버킷 ${length}, 정보 ${size}).`)
  }
}

export async function main([mode, feed, place, version]: string[]) {
  ensure(
    (mode === 'local' || mode === 'remote') && feed && place && version,
    '사용법: node scripts/run.mjs release-artifacts-check local|remote <latest-mac.yml> <폴더|기준 주소> <버전>',
  )
  // Both checks take the place as their second argument, a folder or a base address. Awaiting the
  // synchronous one is harmless, and its errors reject main in the same way.
  await (mode === 'local' ? checkLocal : checkRemote)(readFileSync(feed, 'utf8'), place, version)
  console.log(checkedLine(mode))
}

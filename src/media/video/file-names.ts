import { existsSync } from 'node:fs'
import { extname, join, resolve } from 'node:path'
import { isInside } from '../../base/path-containment.js'
import { McpInputError } from '../../tools/server/tool-results.js'

/** A file name that is harmless on every system and as an argument of the engine. */
export function safeName(name: unknown) {
  const last = String(name ?? '')
    .split(/[\\/]/)
    .at(-1)
  // macOS returns Korean names with decomposed letters.
  const plain = (last ?? '').normalize('NFC').replace(/[^\p{L}\p{N}._-]+/gu, '_')
  return (
    plain
      .replace(/\.{2,}/g, '.')
      .slice(-80)
      .replace(/^\.+/, '') || 'clip'
  )
}

/** The first of "a.mp4", "a-2.mp4", … that neither exists nor is reserved. */
export function uniquePath(dir: string, name: string, reserved?: ReadonlySet<string>) {
  const extension = extname(name)
  const stem = name.slice(0, name.length - extension.length)
  for (let count = 1; ; count += 1) {
    const path = join(dir, count === 1 ? name : `${stem}-${count}${extension}`)
    if (!existsSync(path) && !reserved?.has(path)) return path
  }
}

/** The absolute path of a file in a project's folder. */
export function inside(dir: string, rel: unknown) {
  if (typeof rel !== 'string' || !rel) throw new McpInputError('파일 경로가 필요해요.')
  const path = resolve(dir, rel)
  if (!isInside(dir, path)) throw new McpInputError(`프로젝트 폴더 밖은 쓸 수 없어요: ${rel}`)
  return path
}

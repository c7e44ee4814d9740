import { existsSync, readlinkSync, realpathSync } from 'node:fs'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'

/** Links can point at each other in a circle. */
const MAX_LINKS = 40

/** Whether a path is in a folder, by its text alone; links are not followed. */
export function isInside(parent: string, child: string, inclusive = true): boolean {
  const way = relative(resolve(parent), resolve(child))
  if (way === '') return inclusive
  return !isAbsolute(way) && way !== '..' && !way.startsWith(`..${sep}`)
}

/** The real path behind all links, also when its last parts don't exist yet. */
export function resolveReal(path: string, linksLeft = MAX_LINKS): string {
  const absolute = resolve(path)
  let existing = absolute
  while (!existsSync(existing)) {
    const above = dirname(existing)
    if (above === existing) return absolute
    const target = linksLeft > 0 ? linkTarget(existing) : null
    if (target) return resolveReal(resolve(target, relative(existing, absolute)), linksLeft - 1)
    existing = above
  }
  try {
    return join(realpathSync(existing), relative(existing, absolute))
  } catch {
    return absolute
  }
}

/** The target of a dangling link: a file written through it appears there. */
function linkTarget(path: string): string | null {
  try {
    return resolve(realpathSync(dirname(path)), readlinkSync(path))
  } catch {
    return null
  }
}

/** A Mac finds a file by both spellings of a Korean name: in the Finder's separate letters, and composed as by agents. */
export const comparablePath = (path: string) => (process.platform === 'darwin' ? path.normalize() : path)

/** Whether a path is really in a project: a link that points out of it counts as outside. */
export const isInsideReal = (project: string, child: string, inclusive = true) =>
  isInside(comparablePath(resolveReal(project)), comparablePath(resolveReal(child)), inclusive)

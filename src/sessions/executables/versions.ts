export type Version = readonly [major: number, minor: number, patch: number]

/** Precedes a version's name in a folder of downloaded executables: that version must not be used. */
export const SKIP = '.skip-'

/** The versions in a folder of downloaded executables that may be used, the newest first. */
export function usableVersions(names: readonly string[]) {
  // A rejected version keeps its folder while sessions still use it.
  const versions = names.filter((name) => parseSemver(name) && !names.includes(SKIP + name))
  return versions.sort((a, b) => compareSemver(parseSemver(b)!, parseSemver(a)!))
}

/** Finds the version in a program's output. */
export const parseVersion = (text: string) => /\d+\.\d+\.\d+/.exec(text)?.[0] ?? null

/** Parses a version of exactly three numbers; null for any other text. */
export function parseSemver(text: string | null | undefined): Version | null {
  const [, major, minor, patch] = /^(\d+)\.(\d+)\.(\d+)$/.exec(text ?? '') ?? []
  return major ? [Number(major), Number(minor), Number(patch)] : null
}

/** Negative, 0 or positive, if the first is older than, equal to or newer than the second. */
export const compareSemver = (a: Version, b: Version): number => a[0] - b[0] || a[1] - b[1] || a[2] - b[2]

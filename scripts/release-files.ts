export const FEED = 'latest-mac.yml'
export const HISTORY = 'web/releases.json'
export const BUILD_FOLDER = 'release'

export const archiveName = (version: string, arch: string, extension: string) =>
  `Wrenfield-${version}-mac-${arch}.${extension}`

/** The four archives that a feed lists. */
export const archiveNames = (version: string) =>
  ['arm64', 'x64'].flatMap((arch) => ['zip', 'dmg'].map((extension) => archiveName(version, arch, extension)))

/** The eight files of a release: each archive and its block map. */
export const artifactNames = (version: string) => archiveNames(version).flatMap((name) => [name, `${name}.blockmap`])

export const bucketObject = (bucket: string, name: string) => `gs://${bucket}/desktop/${name}`

export interface Feed {
  version?: unknown
  files?: { url: string; sha512: string; size: number }[]
  path?: string
  sha512?: string
  releaseNotes?: string
}

// Validates the release history, and derives the texts of a release from it.
import { writeFileSync } from 'node:fs'
import { messageOf } from '../src/shared/message-of.js'
import { isRecord } from '../src/shared/read-value.js'
import { archiveName } from './release-files.js'
import { ensure, readJson, requireSettings, writeJson } from './tooling.js'

export interface Release {
  version: string
  date: string
  notes: string[]
}

export interface ReleaseHistory {
  releases: Release[]
}

/**
 * `run.mjs` prints this before the message of an error that `main` throws.
 */
export const FAILURE_PREFIX = '릴리즈 노트 검증 실패: '
/**
 * Three numbers and an optional suffix after a hyphen: `1.0.0-beta.1` passes, `v1.0.0` doesn't.
 */
const VERSION = /^\d+\.\d+\.\d+(-[A-Za-z0-9.-]+)?$/
const USAGE =
  '사용법: node scripts/run.mjs release-notes validate --file web/releases.json [--version 버전] | prepare --version 버전 --source 정본 --remote 원격 --output 산출물 --history 이력'

/** Checks only the writing system; the language itself is left to the author. */
export function assertEnglishText(value: unknown, label: string) {
  ensure(typeof value === 'string' && value.trim(), `${label}이 비어 있습니다.`)
  // Digits and punctuation aren't looked at, and `é` counts as Latin. Without any letter `match`
  // gives null, `isLatin` stays undefined and the text is refused.
  const letters = value.match(/\p{L}/gu)
  const isLatin = letters?.every((letter) => /\p{Script=Latin}/u.test(letter))
  ensure(isLatin, `${label}가 영어 릴리즈 텍스트가 아닙니다.`)
}

export function assertDate(value: unknown, label: string) {
  ensure(typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value), `${label} 날짜 형식이 잘못됐습니다.`)
  // The date must survive a round trip. `2026-02-30` either rolls over to March 2 or is invalid,
  // depending on the engine, and `2026-13-01` is invalid. An invalid date has a null `toJSON`, so
  // both ways end in a refusal.
  ensure(new Date(`${value}T00:00:00Z`).toJSON()?.startsWith(value), `${label} 날짜가 유효하지 않습니다.`)
}

export function validateReleaseDocument(
  document: unknown,
  options: { version?: string; requireLanguage?: boolean; requireEnglish?: boolean } = {},
): ReleaseHistory {
  const { version, requireLanguage = true, requireEnglish = true } = options
  ensure(isRecord(document), '릴리즈 정본은 객체여야 합니다.')
  ensure(!requireLanguage || document.language === 'en', '릴리즈 정본의 language는 en이어야 합니다.')
  const { releases } = document
  ensure(Array.isArray(releases), '릴리즈 정본의 releases는 배열이어야 합니다.')
  ensure(releases.length, '릴리즈 정본의 releases가 비어 있습니다.')
  // Finds duplicates during the loop and answers the lookup of the requested version after it.
  const versions = new Set<string>()
  for (const [index, entry] of releases.entries()) {
    const label = `릴리즈 ${index + 1}`
    ensure(isRecord(entry), `${label} 형식이 잘못됐습니다.`)
    ensure(typeof entry.version === 'string' && VERSION.test(entry.version), `${label} 버전 형식이 잘못됐습니다.`)
    ensure(!versions.has(entry.version), `중복 버전이 있습니다: ${entry.version}`)
    versions.add(entry.version)
    assertDate(entry.date, label)
    ensure(Array.isArray(entry.notes) && entry.notes.length, `${label} notes가 비어 있습니다.`)
    if (requireEnglish) for (const [at, note] of entry.notes.entries()) assertEnglishText(note, `${label} notes[${at}]`)
  }
  // Without a requested version, this check is skipped.
  ensure(!version || versions.has(version), `정본에 버전 ${version}이 없습니다.`)
  // Other fields of the document, such as `language`, are kept.
  return { ...document, releases }
}

/** The repository's history replaces the published one: it may reword a release, but never drop or re-date it. */
export function compareReleaseHistory(source: unknown, remote: unknown): ReleaseHistory {
  const history = validateReleaseDocument(source)
  // The published side must still have valid versions, dates and non-empty notes, but its notes
  // may be in another script.
  const published = validateReleaseDocument(remote, { requireLanguage: false, requireEnglish: false }).releases
  const dates = new Map(history.releases.map(({ version, date }) => [version, date]))
  // Collects every missing version, so that one message names them all. Versions that only the
  // source has are new releases and pass.
  const dropped = published.map(({ version }) => version).filter((version) => !dates.has(version))
  ensure(!dropped.length, `원격 릴리즈 이력이 정본에서 빠졌습니다: ${dropped.join(', ')}`)
  // Has to follow the check for dropped versions: a missing version has no date here and would be
  // reported as a changed one.
  for (const { version, date } of published)
    ensure(dates.get(version) === date, `릴리즈 날짜가 바뀌었습니다: ${version}`)
  return history
}

export function createReleaseArtifacts(
  release: Release,
  downloadBase = requireSettings(['downloadBase']).downloadBase,
) {
  // Wraps the single release in a history, so that a direct caller gets the same checks as the
  // whole document.
  validateReleaseDocument({ language: 'en', releases: [release] })
  // Two architectures times two kinds give four links, arm64 first and DMG before ZIP. The key
  // goes into the file name, the label into the visible text, so `x64` is shown as `Intel`.
  const links = Object.entries({ arm64: 'arm64', x64: 'Intel' }).flatMap(([arch, label]) =>
    ['dmg', 'zip'].map(
      (kind) => `- [macOS ${label} ${kind.toUpperCase()}](${downloadBase}/${archiveName(release.version, arch, kind)})`,
    ),
  )
  const changes = release.notes.map((note) => `- ${note}`)
  return {
    appReleaseNotes: release.notes.join('\n'),
    githubBody: ["## What's changed", '', ...changes, '', '## Downloads', '', ...links, ''].join('\n'),
  }
}

/**
 * Only reads and parses. The result is unknown until `validateReleaseDocument` has checked it.
 */
export function readHistory(path: string): unknown {
  try {
    return readJson(path)
  } catch (error) {
    throw new Error(`${path} JSON을 읽을 수 없습니다: ${messageOf(error)}`)
  }
}

type Preparation = Record<'version' | 'source' | 'remote' | 'output' | 'history', string> & {
  appNotes?: string
  githubNotes?: string
}

/** Writes nothing unless every check passes. */
export function prepareRelease({ version, ...files }: Preparation, downloadBase?: string) {
  const [source, remote] = [readHistory(files.source), readHistory(files.remote)]
  // Proves that the requested version is in the source, which the `!` after `find` below relies
  // on.
  validateReleaseDocument(source, { version })
  const release = compareReleaseHistory(source, remote).releases.find((entry) => entry.version === version)!
  const texts = createReleaseArtifacts(release, downloadBase)
  // The writes come after the last check. The history file gets the source as it was read, not the
  // published one.
  writeJson(files.history, source)
  writeJson(files.output, { ...texts, version, date: release.date })
  if (files.githubNotes) writeFileSync(files.githubNotes, texts.githubBody)
  if (files.appNotes) writeFileSync(files.appNotes, texts.appReleaseNotes)
}

export function main(values: string[]) {
  // Takes the word after the first occurrence of the flag. An absent flag, or one with nothing
  // after it, gives undefined.
  const optional = (flag: string) => (values.includes(flag) && values[values.indexOf(flag) + 1]) || undefined
  function required(flag: string) {
    const value = optional(flag)
    ensure(value, `사용법: ${flag} 값이 필요합니다.`)
    return value
  }
  if (values[0] === 'validate') {
    validateReleaseDocument(readHistory(required('--file')), { version: optional('--version') })
    return
  }
  ensure(values[0] === 'prepare', USAGE)
  prepareRelease({
    version: required('--version'),
    source: required('--source'),
    remote: required('--remote'),
    output: required('--output'),
    history: required('--history'),
    appNotes: optional('--app-notes'),
    githubNotes: optional('--github-notes'),
  })
}

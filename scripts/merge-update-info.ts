// Joins the feeds of the two macOS builds into the one that is published.
import { readFileSync, writeFileSync } from 'node:fs'
import { parse, stringify } from 'yaml'
import type { Feed } from './release-files.js'
import { ensure } from './tooling.js'

export const FAILURE_PREFIX = ''

export const parseFeed = (text: string): Feed => parse(text) ?? {}

/** The first feed, the Apple Silicon one, provides every field but the file list. */
export function mergeUpdateInfo(texts: string[]): string {
  const feeds = texts.map(parseFeed)
  const versions = [...new Set(feeds.map(({ version }) => version))]
  ensure(
    versions.length === 1 && versions[0],
    `버전이 서로 다른 latest-mac.yml 은 합칠 수 없습니다: ${versions.join(', ')}`,
  )
  const listed = feeds.flatMap(({ files }) => files ?? [])
  const files = listed.filter(({ url }, index) => listed.findIndex((other) => other.url === url) === index)
  // The updater's reader takes an unquoted date for a timestamp, as YAML 1.1 does.
  return stringify({ ...feeds[0], files }, { lineWidth: 0, compat: 'yaml-1.1', singleQuote: true })
}

export function main([output, ...inputs]: string[]) {
  ensure(
    output && inputs.length,
    '사용법: node scripts/run.mjs merge-update-info <출력.yml> <입력1.yml> <입력2.yml> ...',
  )
  writeFileSync(output, mergeUpdateInfo(inputs.map((path) => readFileSync(path, 'utf8'))))
}

import { isRecord } from '../shared/read-value.js'

const SENTENCES: [RegExp, string][] = [
  // As a word: a port or a digest in the message may hold the same digits.
  [/\b404\b|Cannot find channel/i, '아직 배포된 새 버전 정보가 없어요.'],
  [
    /ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ETIMEDOUT|net::ERR|network|fetch failed|timed? ?out/i,
    '업데이트 서버에 연결하지 못했어요. 네트워크를 확인한 뒤 다시 시도해 주세요.',
  ],
  [/sha512|checksum/i, '내려받은 파일이 손상됐어요. 다시 시도해 주세요.'],
  [/not signed|signature/i, '새 버전의 서명을 확인하지 못했어요.'],
  [/ENOSPC|no space/i, '디스크 공간이 부족해요.'],
]

/** The message that the user sees for an error. The error's own text is only logged. */
export function describe(failure: unknown): string {
  const text = failure instanceof Error ? `${failure.name} ${failure.message}` : String(failure)
  return SENTENCES.find(([pattern]) => pattern.test(text))?.[1] ?? '업데이트에 실패했어요. 잠시 뒤 다시 시도해 주세요.'
}

export const fullText = (failure: unknown) => (failure instanceof Error && failure.stack) || String(failure)

/** A feed contains its release notes as one text, or as a list with an entry for each version. */
export function releaseNotesText(notes: unknown): string {
  if (typeof notes === 'string') return notes.trim()
  if (!Array.isArray(notes)) return ''
  const texts = notes.map((entry) => (isRecord(entry) ? entry.note : entry))
  return texts.filter((text) => typeof text === 'string' && text).join('\n')
}

/** Compares dotted versions of any length; a missing part counts as 0. */
export function compareVersions(a: string, b: string): number {
  const partsOf = (version: string) => version.split('.').map((part) => Number(part) || 0)
  const [first, second] = [partsOf(a), partsOf(b)]
  for (let index = 0; index < Math.max(first.length, second.length); index++) {
    const difference = (first[index] ?? 0) - (second[index] ?? 0)
    if (difference) return Math.sign(difference)
  }
  return 0
}

const NOTICE = /^Fast mode (?:turned on|turned off|is on|is off)[^.\n]*\.\s*/
const KOREAN: readonly [start: RegExp, text: string][] = [
  [/^Fast mode turned off/i, '빠른 모드가 꺼졌어요. 이 계정에 추가 사용량이 켜져 있어야 써요.'],
  [/^Fast mode turned on/i, '빠른 모드로 답해요.'],
]

/**
 * Splits the sentence about fast mode from the start of an answer, where the agent's program puts it without a separator.
 */
export function splitSystemNotice(text: string | null | undefined): { notice: string; body: string } {
  const body = text ?? ''
  const [found] = NOTICE.exec(body) ?? []
  if (!found) return { notice: '', body }
  const notice = found.trimEnd()
  return { notice: KOREAN.find(([start]) => start.test(notice))?.[1] ?? notice, body: body.slice(found.length) }
}

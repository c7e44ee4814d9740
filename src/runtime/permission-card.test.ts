/*
 * Pins down how card text is made honest: unseen characters become codes, repeated lines are
 * counted, and long texts announce their length first.
 */
import { expect, it } from 'vitest'
import { plainly } from './permission-card.js'

it.each([
  ['curl\u2800\u3164\u00a0x', 'curl⟨U+2800⟩⟨U+3164⟩⟨U+A0⟩x'],
  ['김하늘\u202e\u{e0041}\u2028', '김하늘⟨U+202E⟩⟨U+E0041⟩⟨U+2028⟩'],
  ['👩‍👧 1️⃣ ❤️ 좋아요\r\n끝', '👩‍👧 1️⃣ ❤️ 좋아요\n끝'],
  [`#${'\n#'.repeat(60)}\nrm a`, '#\n⟨같은 줄 60개 더⟩\nrm a'],
  [`a${'\n \t'.repeat(40)}\nb`, 'a\n \t\n⟨같은 줄 39개 더⟩\nb'],
])('a card shows all of %j', (text, shown) => {
  expect(plainly(text)).toBe(shown)
})

it('a card says first that it goes on below', () => {
  const lines = Array.from({ length: 30 }, (_, line) => `# ${line}`)
  expect(plainly(lines.join('\n'))).toBe(['⟨모두 30줄이에요. 끝까지 내려서 확인해 주세요.⟩', ...lines].join('\n'))
  // Each wide letter counts as two: 600 / 40 gives 15 rows, above the limit of 12, while 300 Latin
  // letters fill only 8.
  expect(plainly('가'.repeat(300))).toMatch(/^⟨모두 1줄/)
  expect(plainly('a'.repeat(300))).toBe('a'.repeat(300))
})

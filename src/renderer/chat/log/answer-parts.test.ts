/*
 * Checks where long answers are split, by the length of each part and by joining the parts back
 * into the source. The table has its own test because its second part carries a repeated head, so
 * plain joining would not restore it.
 */
import { expect, it } from 'vitest'
import { cutAnswer } from './answer-parts.js'

/**
 * Rounds up to whole lines, so `length` is a minimum. The 15-character paragraph below is repeated
 * 534 times for 8,000, giving 8,010 characters: three parts of 2,010 and a last one of 1,980.
 */
const repeat = (line: string, length: number) => line.repeat(Math.ceil(length / line.length))
const paragraphs = repeat('광고비가 조금 늘었어요.\n\n', 8_000)
const table = `| 캠페인 | 비용 |\n|---|---:|\n${repeat('| 추석 할인 | 12,000원 |\n', 20_000)}`

it.each<[string, string, lengths: (number | [number, number])[]]>([
  ['a short answer stays whole', '안녕하세요', [5]],
  [
    'paragraphs are cut between two',
    paragraphs,
    [
      [2_000, 2_020],
      [2_000, 2_020],
      [2_000, 2_020],
      [1_900, 2_020],
    ],
  ],
  ['code is never cut', `\`\`\`\n${repeat('코드\n\n', 20_000)}`, [[20_000, 20_010]]],
  [
    'what stands inside other elements is not',
    `<details>\n\n${paragraphs.slice(0, 5_000)}\n\n</details>`,
    [[5_000, 5_100]],
  ],
  [
    'a list goes on in another',
    repeat('- 하나예요\n', 6_000),
    [
      [4_000, 4_010],
      [1_990, 2_010],
    ],
  ],
  ['but not where all its items are written as the first', repeat('1. 하나예요\n', 5_900), [[5_900, 5_910]]],
  [
    'so does a line that never ends',
    repeat('가나다 ', 8_000),
    [
      [5_990, 6_000],
      [1, 2_020],
    ],
  ],
])('%s', (_, text, lengths) => {
  const parts = cutAnswer(text)
  expect(parts.join('')).toBe(text)
  expect(parts).toHaveLength(lengths.length)
  for (const [index, length] of lengths.entries()) {
    // A single number becomes an array of one, leaving `to` undefined, so both bounds are that
    // number and the length must be exact.
    const [from, to] = [length].flat() as [number, number?]
    expect(parts[index]?.length).toBeGreaterThanOrEqual(from)
    expect(parts[index]?.length).toBeLessThanOrEqual(to ?? from)
  }
})

it('repeats the head of a table that is too long for one part', () => {
  const [first = '', second = ''] = cutAnswer(table)
  expect(second.startsWith('| 캠페인 | 비용 |\n|---|---:|\n| 추석 할인 |')).toBe(true)
  // Dropping the two repeated head lines from the second part must give back the source exactly.
  expect(first + second.split('\n').slice(2).join('\n')).toBe(table)
})

it('never cuts what is drawn already', () => {
  // The second argument forbids cuts before offset 7,000; without it the first part would end at
  // 2,010.
  expect(cutAnswer(paragraphs, 7_000)[0]?.length).toBeGreaterThanOrEqual(7_000)
})

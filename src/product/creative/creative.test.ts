/*
 * Checks the refusals that come before a creative is drawn, and the line breaking of its copy. The
 * photo test writes real files, while the copy test uses a fake canvas context with predictable
 * widths.
 */
import { mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readPhoto, validateInput } from './creative-input.js'
import { fitText } from './draw-creative.js'

const INPUT = { productImage: 'a.png', imageSource: '공식몰', headline: '촉촉해요', evidence: { headline: '확정' } }

test.each([
  [[], '입력 JSON 객체가 필요해요'],
  [{ ...INPUT, imageSource: ' ' }, 'imageSource 값이 필요해요'],
  [{ ...INPUT, headline: '가'.repeat(201) }, 'headline는 1~200자여야 해요'],
  [{ ...INPUT, coupon: '10% 할인' }, 'coupon의 확인한 근거를 evidence에 넣어주세요'],
])('input %# is refused', (input, sentence) => {
  expect(() => validateInput(input)).toThrow(sentence)
})

test('a false or huge photo is refused before it is decoded', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'photo-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'photo.png')
  const png = readFileSync(new URL('../../../sample/home/cream.png', import.meta.url))
  // A PNG's width follows 8 bytes of signature, 4 of length and 4 of chunk type. Only the header
  // changes here.
  png.writeUInt32BE(50_001, 16)
  // So few bytes hold no picture, yet the refusal is about the pixel count: the size comes from
  // the header.
  const jpeg = Buffer.from('ffd8ffe000040000ffc2000b082000200001', 'hex')
  for (const [content, sentence] of [
    ['<svg xmlns="http://www.w3.org/2000/svg"/>', '읽지 못했어요'],
    [png, '너무 커요'],
    [jpeg, '너무 커요'],
  ] as const) {
    writeFileSync(path, content)
    await expect(readPhoto(path)).rejects.toThrow(sentence)
  }
  // Extends the file to one byte above the limit. stat refuses it before its content matters.
  truncateSync(path, 30 * 1024 * 1024 + 1)
  for (const wrong of [path, folder]) await expect(readPhoto(wrong)).rejects.toThrow('30MB 이하 로컬 파일')
})

test('copy breaks between words where it can, and is never cut', () => {
  // A character is as wide as the font size: 5 fit into 200 at size 40, 6 at 32 and 7 at 28.
  const ctx = { font: '', measureText: (text: string) => ({ width: text.length * Number.parseInt(ctx.font, 10) }) }
  const wrap = (text: string) => fitText(ctx, text, 200, 2, 40, 24)
  expect(['검증된 상품 카피입니다', '가나다라마바사', '세라마이드크림 특가', '하나\n둘'].map(wrap)).toEqual([
    { size: 32, lines: ['검증된 상품', '카피입니다'] },
    { size: 40, lines: ['가나다라마', '바사'] },
    { size: 28, lines: ['세라마이드크림', '특가'] },
    { size: 40, lines: ['하나', '둘'] },
  ])
  // Even at size 24 only 8 characters fit on a line, so 200 need 25 lines where 2 are allowed.
  expect(() => wrap('가'.repeat(200))).toThrow('카피가 영역을 넘어요')
})

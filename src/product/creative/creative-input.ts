import { readFile, stat } from 'node:fs/promises'
import { pictureSize } from '../../shared/picture-size.js'
import { fieldsOf, isFilled, isRecord } from '../../shared/read-value.js'

const COPY_FIELDS = ['headline', 'body', 'coupon', 'price'] as const
const LONGEST_COPY = 200
const MOST_BYTES = 30 * 1024 * 1024
const MOST_PIXELS = 40_000_000

export const UNREADABLE_PHOTO = '상품 이미지를 읽지 못했어요. PNG 또는 JPEG를 사용해주세요'

export type CopyField = (typeof COPY_FIELDS)[number]

export interface CrmCreativeInput extends Partial<Record<CopyField, string>> {
  /** A relative path begins at the input file's folder. */
  productImage: string
  imageSource: string
  headline: string
  /** Where each piece of copy was confirmed. */
  evidence: Partial<Record<CopyField, string>>
}

/** No benefit, price or claim may be drawn unless the agent states where it was confirmed. */
export function validateInput(input: unknown): CrmCreativeInput {
  if (!isRecord(input)) throw new Error('입력 JSON 객체가 필요해요')
  for (const field of ['productImage', 'imageSource', 'headline']) {
    if (!isFilled(input[field])) throw new Error(`${field} 값이 필요해요`)
  }
  for (const field of COPY_FIELDS) {
    const copy = input[field]
    if (copy === undefined) continue
    if (!isFilled(copy) || copy.length > LONGEST_COPY) throw new Error(`${field}는 1~${LONGEST_COPY}자여야 해요`)
    if (!isFilled(fieldsOf(input.evidence)[field])) throw new Error(`${field}의 확인한 근거를 evidence에 넣어주세요`)
  }
  return input as unknown as CrmCreativeInput
}

/** Reads the product photo. Its size is checked before anything decodes it: a small file can unpack to gigabytes. */
export async function readPhoto(path: string): Promise<Buffer> {
  const file = await stat(path)
  if (!file.isFile() || file.size > MOST_BYTES) throw new Error('상품 이미지는 30MB 이하 로컬 파일이어야 해요')
  const data = await readFile(path)
  const [width, height] = pictureSize(data) ?? []
  if (!width || !height) throw new Error(UNREADABLE_PHOTO)
  if (width * height > MOST_PIXELS) throw new Error('상품 이미지가 너무 커요. 4천만 화소 이하로 준비해주세요')
  return data
}

import { sniffMediaType } from '../../src/shared/media-rules.js'
import { pictureSize } from '../../src/shared/picture-size.js'
import { fieldsOf } from '../../src/shared/read-value.js'

const MB = 1024 * 1024
/** Of a whole request. */
export const LARGEST_REQUEST = 32 * MB
/** Of the encoded picture. */
const LARGEST_PICTURE = 5 * MB
const LONGEST_SIDE = 8_000
/** With more pictures than this, each of them must be smaller. */
const FEW_PICTURES = 20
const LONGEST_SIDE_OF_MANY = 2_000
/** Some services take more, none takes less. */
const TYPES = ['image/png', 'image/jpeg']

interface SentPicture {
  /** Where it stands in the request. */
  path: string
  base64: string
}

/** The pictures of a request in any of the three formats, oldest first. */
export function picturesOf(value: unknown, path = ''): SentPicture[] {
  if (Array.isArray(value)) return value.flatMap((item, index) => picturesOf(item, `${path}.${index}`))
  if (typeof value !== 'object' || value === null) return []
  const { type, source, image_url: address } = value as Record<string, unknown>
  const data = type === 'image' ? fieldsOf(source).data : (fieldsOf(address).url ?? address)
  if (typeof data === 'string') return [{ path: path.slice(1), base64: data.replace(/^data:[^,]*,/, '') }]
  return Object.entries(value).flatMap(([name, inner]) => picturesOf(inner, `${path}.${name}`))
}

/** What a service doesn't accept about a picture. */
function complaintAbout({ base64 }: SentPicture, longestSide: number): string | undefined {
  const { length } = base64
  if (length > LARGEST_PICTURE) return `image exceeds 5 MB maximum: ${length} bytes > ${LARGEST_PICTURE} bytes`
  const picture = Buffer.from(base64, 'base64')
  const type = sniffMediaType(picture)
  if (type && !TYPES.includes(type)) return `Unsupported image format: ${type}. Supported: ${TYPES.join(', ')}`
  if (Math.max(...(pictureSize(picture) ?? [0])) <= longestSide) return undefined
  const request = longestSide < LONGEST_SIDE ? ' for many-image requests' : ''
  return `At least one of the image dimensions exceed max allowed size${request}: ${longestSide} pixels`
}

/**
 * The response to a request that is too large, or that holds a picture that is; null when all is fine. `isAnthropic`: in
 * which words.
 */
export function sizeRefusal(
  body: unknown,
  { bytes, largest, isAnthropic }: { bytes: number; largest: number; isAnthropic: boolean },
): { status: number; body: object } | null {
  const refuse = (status: number, type: string, code: string, message: string) => ({
    status,
    body: isAnthropic
      ? { type: 'error', error: { type, message } }
      : { error: { type: 'invalid_request_error', code, param: null, message } },
  })
  if (bytes > largest) {
    const message = isAnthropic ? 'Request exceeds the maximum size' : 'Request Entity Too Large'
    return refuse(413, 'request_too_large', 'request_too_large', message)
  }
  const pictures = picturesOf(body)
  const longestSide = pictures.length > FEW_PICTURES ? LONGEST_SIDE_OF_MANY : LONGEST_SIDE
  for (const picture of pictures) {
    const complaint = complaintAbout(picture, longestSide)
    const place = isAnthropic ? `${picture.path}.image.source.base64` : `Invalid '${picture.path}'`
    if (complaint) return refuse(400, 'invalid_request_error', 'image_too_large', `${place}: ${complaint}`)
  }
  return null
}

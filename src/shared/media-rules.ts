/** Which pictures, videos and sounds the chat may show, and how they are addressed. */

export const MEDIA_SCHEME = 'wfmedia'
/**
 * Video cards take only https addresses, and a shop in the local network has no certificate: it names its files by this
 * origin, which no real server can have.
 */
export const LOCAL_SHOP_ALIAS = 'https://local-shop.invalid'
export const MAX_IMAGE_BYTES = 20 * 1024 * 1024
/** Also for sounds. */
export const MAX_MEDIA_BYTES = 200 * 1024 * 1024
/** Of one message. */
export const MAX_ATTACHMENTS = 10
/** The largest file that travels inside a message; a larger one must lie on the disk. */
export const MAX_INLINE_BYTES = 5 * 1024 * 1024

export type MediaKind = 'image' | 'video' | 'audio'

/** SVG is missing on purpose: it can carry script. */
const EXTENSIONS: Record<MediaKind, readonly string[]> = {
  image: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'avif'],
  video: ['mp4', 'mov', 'webm', 'm4v'],
  audio: ['mp3', 'wav', 'ogg', 'm4a', 'aac', 'flac'],
}
const KINDS = Object.keys(EXTENSIONS) as MediaKind[]

/** In lower case and without the dot; empty when there is none. */
export function extensionOf(pathOrUrl: string | null | undefined): string {
  const [path = ''] = (pathOrUrl ?? '').split(/[?#]/, 1)
  return /\.([^./\\]*)$/.exec(path)?.[1]?.toLowerCase() ?? ''
}

export function mediaKind(pathOrUrl: string | null | undefined): MediaKind | null {
  const extension = extensionOf(pathOrUrl)
  return KINDS.find((kind) => EXTENSIONS[kind].includes(extension)) ?? null
}

export const kindOfMime = (mime: unknown): MediaKind | null =>
  KINDS.find((kind) => typeof mime === 'string' && mime.startsWith(`${kind}/`)) ?? null

export const isImageType = (mime: unknown) => kindOfMime(mime) === 'image'
export const maxBytesFor = (mime: unknown) => (isImageType(mime) ? MAX_IMAGE_BYTES : MAX_MEDIA_BYTES)

/** How the formats begin, as text with one character for each byte. */
const SIGNATURES: readonly [RegExp, string][] = [
  [/^\x89PNG/, 'image/png'],
  [/^\xff\xd8\xff/, 'image/jpeg'],
  [/^GIF/, 'image/gif'],
  [/^BM/, 'image/bmp'],
  [/^RIFF.{4}WEBP/s, 'image/webp'],
  [/^RIFF.{4}WAVE/s, 'audio/wav'],
  [/^OggS/, 'audio/ogg'],
  [/^fLaC/, 'audio/flac'],
  [/^ID3/, 'audio/mpeg'],
  // A sound frame without a tag before it.
  [/^\xff[\xe0-\xff]/, 'audio/mpeg'],
  [/^\x1a\x45\xdf\xa3/, 'video/webm'],
  [/^.{4}ftypqt/s, 'video/quicktime'],
  [/^.{4}ftypM4A/s, 'audio/mp4'],
  [/^.{4}ftypavi[fs]/s, 'image/avif'],
  [/^.{4}ftyp/s, 'video/mp4'],
]
/** So many bytes tell the type of a file. */
export const SIGNATURE_BYTES = 12

/** The type of a file by its first bytes, whatever its name says; null for all that isn't a picture, video or sound. */
export function sniffMediaType(bytes: Uint8Array): string | null {
  if (bytes.length < SIGNATURE_BYTES) return null
  const start = String.fromCharCode(...bytes.subarray(0, SIGNATURE_BYTES))
  return SIGNATURES.find(([signature]) => signature.test(start))?.[1] ?? null
}

const isPrivateIPv4 = ([a = 0, b = 0]: number[]) =>
  [0, 10, 127].includes(a) || (a === 169 && b === 254) || (a === 172 && b >= 16 && b <= 31) || (a === 192 && b === 168)

/** Whether a host, as an address parser writes it, belongs to this computer or its local network. */
export function isPrivateHost(hostname: string | null | undefined): boolean {
  const host = (hostname ?? '')
    .toLowerCase()
    .replace(/^\[|\]$/g, '')
    .replace(/\.$/, '')
  if (host.includes(':')) {
    const inner = /^::ffff:(.+)$/.exec(host)?.[1]
    const pair = /^([0-9a-f]{1,4}):([0-9a-f]{1,4})$/.exec(inner ?? '')
    if (pair) {
      const high = Number.parseInt(pair[1]!, 16)
      return isPrivateIPv4([high >> 8, high & 255])
    }
    if (inner && !inner.includes(':')) return isPrivateHost(inner)
    return /^(?:::1?|f[cd][0-9a-f]{0,2}:.*|fe80:.*)$/.test(host)
  }
  if (/^\d{1,3}(?:\.\d{1,3}){3}$/.test(host)) return isPrivateIPv4(host.split('.').map(Number))
  return !host || host === 'localhost' || /\.local(?:host)?$/.test(host)
}

/** A web address in the one form in which addresses are compared. Its fragment never reaches a server. */
export function canonicalUrl(raw: string): string | null {
  try {
    const url = new URL(raw.trim())
    url.hash = ''
    return /^https?:$/.test(url.protocol) ? url.href : null
  } catch {
    return null
  }
}

/** What may stand for a medium: a web address, a file address or an absolute path. Anything else gets no card. */
export function normalizeSource(raw: string | null | undefined): string | null {
  const source = (raw ?? '').trim()
  if (/^https?:\/\//i.test(source)) return canonicalUrl(source)
  return /^(?:file:\/\/|\/|[a-z]:[\\/])/i.test(source) ? source : null
}

/** The address under which the app serves a source; nothing in a path or address can mix with its own syntax. */
export function toMediaUrl(source: string): string {
  const bytes = Array.from(new TextEncoder().encode(source), (byte) => String.fromCharCode(byte))
  const encoded = btoa(bytes.join('')).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '')
  return `${MEDIA_SCHEME}://media/${encoded}`
}

/** The source of a media address; null for any other address. */
export function fromMediaUrl(mediaUrl: string): string | null {
  try {
    const { protocol, pathname } = new URL(mediaUrl)
    if (protocol !== `${MEDIA_SCHEME}:`) return null
    const bytes = atob(pathname.slice(1).replaceAll('-', '+').replaceAll('_', '/'))
    return new TextDecoder('utf-8', { ignoreBOM: true }).decode(Uint8Array.from(bytes, toByte)) || null
  } catch {
    return null
  }
}
const toByte = (character: string) => character.charCodeAt(0)

export interface ByteRange {
  start: number
  /** Belongs to the range. */
  end: number
}

/** What a Range header asks for of a file; null: the whole file, also for what can't be answered. */
export function parseRange(header: string | null | undefined, size: number): ByteRange | null {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '') ?? []
  if (!first && !last) return null
  const start = first ? Number(first) : Math.max(0, size - Number(last))
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1
  return start <= end && start < size ? { start, end } : null
}

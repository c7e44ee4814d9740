/** Rules for the pictures, videos and sounds that the chat may show, and for their addresses. */

export const MEDIA_SCHEME = 'wfmedia'
/**
 * Video cards accept only https addresses, and a shop in the local network has no certificate: its files use this origin,
 * which no real server can have.
 */
export const LOCAL_SHOP_ALIAS = 'https://local-shop.invalid'
export const MAX_IMAGE_BYTES = 20 * 1024 * 1024
/** Also for sounds. */
export const MAX_MEDIA_BYTES = 200 * 1024 * 1024
/** Per message. */
export const MAX_ATTACHMENTS = 10
/** The largest file that is sent inside a message; a larger one must be a file on the disk. */
export const MAX_INLINE_BYTES = 5 * 1024 * 1024

export type MediaKind = 'image' | 'video' | 'audio'

/** SVG is missing on purpose: it can contain scripts. */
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

/** The first bytes of each format, as text with one character per byte. */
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
  // An audio frame without a tag before it.
  [/^\xff[\xe0-\xff]/, 'audio/mpeg'],
  [/^\x1a\x45\xdf\xa3/, 'video/webm'],
  [/^.{4}ftypqt/s, 'video/quicktime'],
  [/^.{4}ftypM4A/s, 'audio/mp4'],
  [/^.{4}ftypavi[fs]/s, 'image/avif'],
  [/^.{4}ftyp/s, 'video/mp4'],
]
/** The number of bytes that identify a file's type. */
export const SNIFF_BYTES = 12

/**
 * Detects a file's type by its first bytes, whatever its name; null for everything except pictures, videos and sounds.
 */
export function sniffMediaType(bytes: Uint8Array): string | null {
  if (bytes.length < SNIFF_BYTES) return null
  const start = String.fromCharCode(...bytes.subarray(0, SNIFF_BYTES))
  return SIGNATURES.find(([signature]) => signature.test(start))?.[1] ?? null
}

const isPrivateIPv4 = ([a = 0, b = 0]: number[]) =>
  [0, 10, 127].includes(a) || (a === 169 && b === 254) || (a === 172 && b >= 16 && b <= 31) || (a === 192 && b === 168)

/** Returns whether a host, as written by a URL parser, belongs to this computer or its local network. */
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

/** Normalises a web address for comparison, without its fragment, which never reaches a server. */
export function canonicalUrl(raw: string): string | null {
  try {
    const url = new URL(raw.trim())
    url.hash = ''
    return /^https?:$/.test(url.protocol) ? url.href : null
  } catch {
    return null
  }
}

/**
 * Accepts a web address, a file address or an absolute path as the source of a medium. Anything else returns null and
 * gets no card.
 */
export function normalizeSource(raw: string | null | undefined): string | null {
  const source = (raw ?? '').trim()
  if (/^https?:\/\//i.test(source)) return canonicalUrl(source)
  return /^(?:file:\/\/|\/|[a-z]:[\\/])/i.test(source) ? source : null
}

/** The address under which the app serves a source, encoded so that no path or address can break its syntax. */
export function toMediaUrl(source: string): string {
  const bytes = Array.from(new TextEncoder().encode(source), (byte) => String.fromCharCode(byte))
  const encoded = btoa(bytes.join('')).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '')
  return `${MEDIA_SCHEME}://media/${encoded}`
}

/** With the time: a page would show an address that it knows from its memory, also when the file has changed. */
export const toFreshMediaUrl = (source: string) => `${toMediaUrl(source)}?${Date.now()}`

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
  /** Inclusive. */
  end: number
}

/** Parses a Range header for a file; null: send the whole file, also for a range that can't be served. */
export function parseRange(header: string | null | undefined, size: number): ByteRange | null {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '') ?? []
  if (!first && !last) return null
  const start = first ? Number(first) : Math.max(0, size - Number(last))
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1
  return start <= end && start < size ? { start, end } : null
}

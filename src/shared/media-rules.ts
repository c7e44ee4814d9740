/** Which pictures, videos and sounds the chat may show, and how they are addressed. */

export const MEDIA_SCHEME = 'wfmedia'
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

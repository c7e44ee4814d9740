/*
 * Reads the size, length, captions and clips of an MLT project out of its XML with regular
 * expressions. The readers share no state and take the whole text, so they can be called alone and
 * in any order. A missing attribute or property becomes null or an empty string, which they
 * replace with a default or skip.
 */
import type { VideoCaption, VideoProjectInfo, VideoSegment } from '../../shared/video.js'

/**
 * The whitespace before the name keeps a search for `in` from matching the end of a longer name. A
 * value that is not plain digits, such as a timecode, counts as missing.
 */
const numberIn = (attributes: string, name: string) => {
  const digits = new RegExp(`\\s${name}="(\\d+)"`).exec(attributes)?.[1]
  return digits === undefined ? null : Number(digits)
}
const textIn = (attributes: string, name: string) => new RegExp(`\\s${name}="([^"]*)"`).exec(attributes)?.[1] ?? ''
const propertyIn = (body: string, name: string) => new RegExp(`<property name="${name}">([^<]*)`).exec(body)?.[1] ?? ''

const ENTITIES: Record<string, string> = { lt: '<', gt: '>', quot: '"', apos: "'", amp: '&' }

export const decodeEntities = (text: string) =>
  text.replace(/&(?:#(\d+)|#x([\da-fA-F]+)|(lt|gt|quot|apos|amp));/g, (whole, decimal, hex, name) => {
    if (name) return ENTITIES[name] ?? whole
    const code = decimal ? Number(decimal) : Number.parseInt(hex, 16)
    // String.fromCodePoint throws above 0x10ffff, so such an entity stays as it was written.
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole
  })

/** Without the absolute folder that the engine writes, clip paths are relative to the project's current folder. */
export const normalizeProjectXml = (xml: string) =>
  xml.replace(/<mlt\b[^>]*>/, (tag) => tag.replace(/\s+root="[^"]*"/, ''))

/** `size` is the default for a hand-written file without a profile. */
export function projectInfo(xml: string, size: { width: number; height: number }): VideoProjectInfo {
  const profile = /<profile\b[^>]*\/>/.exec(xml)?.[0] ?? ''
  // `||` also replaces a rate of 0, which would otherwise become a divisor below.
  const fpsNum = numberIn(profile, 'frame_rate_num') || 30
  const fpsDen = numberIn(profile, 'frame_rate_den') || 1
  const lastFrame = [...xml.matchAll(/<tractor\b[^>]*\sout="(\d+)"/g)].at(-1)?.[1]
  // `out` is the last frame itself: 149 means 150 frames, or 5 seconds at 30/1.
  const frames = lastFrame === undefined ? null : Number(lastFrame) + 1
  return {
    width: numberIn(profile, 'width') || size.width,
    height: numberIn(profile, 'height') || size.height,
    fpsNum,
    fpsDen,
    frames,
    seconds: frames === null ? null : Math.round((frames * fpsDen * 10) / fpsNum) / 10,
  }
}

export function projectCaptions(xml: string): VideoCaption[] {
  return [...xml.matchAll(/<filter\b([^>]*)>(.*?)<\/filter>/gs)]
    .filter(([, , body = '']) => propertyIn(body, 'mlt_service') === 'qtext')
    .map(([, attributes = '', body = '']) => ({
      text: decodeEntities(propertyIn(body, 'argument')),
      start: numberIn(attributes, 'in') ?? 0,
      end: numberIn(attributes, 'out'),
    }))
}

/** The clips in the order of the playlists. An approximation: transitions overlap. */
export function timelineSegments(xml: string): VideoSegment[] {
  const clips = new Map<string, string>()
  for (const [, , attributes = '', body = ''] of xml.matchAll(/<(producer|chain)\b([^>]*)>(.*?)<\/\1>/gs)) {
    const clip = /^assets\/(.+)/.exec(propertyIn(body, 'resource'))?.[1]
    if (clip) clips.set(textIn(attributes, 'id'), clip)
  }
  return [...xml.matchAll(/<entry\b[^>]*>/g)].flatMap(([tag]) => {
    const clip = clips.get(textIn(tag, 'producer'))
    // Both ends count: in=10 and out=19 make 10 frames. Entries whose producer is not a file under
    // assets are left out.
    return clip ? [{ clip, frames: (numberIn(tag, 'out') ?? 0) - (numberIn(tag, 'in') ?? 0) + 1 }] : []
  })
}

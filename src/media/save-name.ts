import { basename } from 'node:path'
import { kindOfMime } from '../shared/media-rules.js'
import { decodePercent } from './local-file.js'

const EXTENSIONS: Readonly<Record<string, string>> = {
  'video/mp4': '.mp4',
  'video/webm': '.webm',
  'video/quicktime': '.mov',
  'image/png': '.png',
  'image/jpeg': '.jpg',
  'image/gif': '.gif',
  'image/webp': '.webp',
}
const LONGEST_NAME = 150

function lastPart(source: string) {
  if (!/^(?:https?|file):/i.test(source)) return basename(source)
  return URL.canParse(source) ? (new URL(source).pathname.split('/').at(-1) ?? '') : ''
}

/** The name to propose for a medium that the user saves. */
export function saveName(source: string, mime: string): string {
  const name = decodePercent(lastPart(source))
    .replace(/[\\/:*?"<>|\0-\x1f]/g, '_')
    .replace(/^\.+/, '')
    .trim()
    .slice(0, LONGEST_NAME)
    // Half a character that the cut has left.
    .replace(/[\ud800-\udbff]$/, '')
  const extension = /\.[a-z\d]{2,5}$/i.test(name) ? '' : (EXTENSIONS[mime] ?? '')
  return (name || (kindOfMime(mime) === 'video' ? '영상' : '그림')) + extension
}

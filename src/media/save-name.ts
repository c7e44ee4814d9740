/*
 * Turns the address or path of a medium into one file name: its last part is decoded, cleaned,
 * shortened and given an extension if it lacks one.
 */
import { basename } from 'node:path'
import { firstUnits } from '../shared/cut-text.js'
import { decodePercent } from './local-file.js'

const EXTENSIONS: Readonly<Record<string, string>> = {
  'video/mp4': '.mp4',
  'video/webm': '.webm',
  'video/quicktime': '.mov',
  'image/png': '.png',
  'image/jpeg': '.jpg',
  'image/gif': '.gif',
  'image/webp': '.webp',
  'image/bmp': '.bmp',
  'image/avif': '.avif',
  'audio/mpeg': '.mp3',
  'audio/mp4': '.m4a',
  'audio/wav': '.wav',
  'audio/ogg': '.ogg',
  'audio/flac': '.flac',
}
const LONGEST_NAME = 150

function lastPart(source: string) {
  if (!/^(?:https?|file):/i.test(source)) return basename(source)
  // An address that ends in a slash, or can't be parsed, gives an empty part, which later becomes
  // the default name.
  return URL.canParse(source) ? (new URL(source).pathname.split('/').at(-1) ?? '') : ''
}

/** The name to propose for a medium that the user saves. */
export function saveName(source: string, mime: string): string {
  // Decoding comes first, so that an encoded slash is replaced too: `a%2F..%2Fb:c.mp4` becomes
  // `a_.._b_c.mp4`.
  const whole = decodePercent(lastPart(source))
    .replace(/[\\/:*?"<>|\0-\x1f]/g, '_')
    .replace(/^\.+/, '')
    .trim()
  const name = firstUnits(whole, LONGEST_NAME) || (mime.startsWith('video/') ? '영상' : '그림')
  // Tested after the cut, which may have removed the extension.
  return /\.[a-z\d]{2,5}$/i.test(name) ? name : name + (EXTENSIONS[mime] ?? '')
}

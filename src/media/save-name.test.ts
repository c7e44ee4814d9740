/*
 * Runs `saveName` over a table of addresses, paths and MIME types, and compares each proposed name
 * exactly.
 */
import { expect, it } from 'vitest'
import { saveName } from './save-name.js'

// In the last row the cut at 150 units would fall inside the emoji's pair, so the emoji goes
// entirely.
it.each([
  [
    'https://cdn.example.com/%EC%97%AC%EB%A6%84%20%EC%98%81%EC%83%81.mp4?signature=a/b.png',
    'video/mp4',
    '여름 영상.mp4',
  ],
  ['https://example.com/play?id=3', 'video/mp4', 'play.mp4'],
  ['https://example.com/', 'video/mp4', '영상.mp4'],
  ['https://example.com/a%2F..%2Fb:c.mp4', 'video/mp4', 'a_.._b_c.mp4'],
  ['https://example.com/%2E%2E', 'image/png', '그림.png'],
  ['https://example.com/%zz', 'image/gif', '%zz.gif'],
  ['/home/me/그림 1.png', 'image/png', '그림 1.png'],
  [`/home/me/${'가'.repeat(149)}😀.png`, 'image/png', `${'가'.repeat(149)}.png`],
])('saves %s as %s under the name %s', (source, mime, name) => expect(saveName(source, mime)).toBe(name))

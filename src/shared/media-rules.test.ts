/*
 * Pins down how the chat recognises media and handles their addresses. Types are found by name or
 * by first bytes, hosts are sorted into local and public, sources must come back unchanged from
 * their media address, and Range headers must become inclusive byte positions inside the file.
 */
import { describe, expect, it } from 'vitest'
import {
  canonicalUrl,
  fromMediaUrl,
  isPrivateHost,
  mediaKind,
  normalizeSource,
  parseRange,
  sniffMediaType,
  toMediaUrl,
} from './media-rules.js'

/**
 * One byte per character, so `\xff` becomes 255; encoding the text as UTF-8 would give two bytes.
 */
const bytes = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0))

describe('types', () => {
  // The query and fragment are cut off first, so `a.JPG?v=2.mp4` counts as `a.JPG`. In
  // `/tmp.png/f` the dot belongs to a folder, which leaves no extension.
  it.each([
    ['/tmp/a.png', 'image'],
    ['https://cdn.example.com/a.JPG?v=2.mp4', 'image'],
    ['C:\\영상\\b.mp4', 'video'],
    ['/tmp/c.mp3#t=1', 'audio'],
    ['/tmp/d.pdf', null],
    ['/tmp/e.svg', null],
    ['/tmp.png/f', null],
  ])('a name: %s', (name, kind) => expect(mediaKind(name)).toBe(kind))

  // Twelve bytes are needed before any signature is tried, so the last row is null despite its PNG
  // start. The newline in the WEBP row's size field must match like any other byte.
  it.each([
    ['\x89PNG\r\n\x1a\n\0\0\0\r', 'image/png'],
    ['\xff\xd8\xff\xe0\0\0\0\0\0\0\0\0', 'image/jpeg'],
    ['GIF89a\0\0\0\0\0\0', 'image/gif'],
    ['RIFF\n\0\0\0WEBP', 'image/webp'],
    ['RIFF\0\0\0\0WAVE', 'audio/wav'],
    ['RIFF\0\0\0\0AVI ', null],
    ['\xff\xfb\x90\0\0\0\0\0\0\0\0\0', 'audio/mpeg'],
    ['\0\0\0\0ftypisom', 'video/mp4'],
    ['\0\0\0\0ftypqt  ', 'video/quicktime'],
    ['\0\0\0\0ftypavif', 'image/avif'],
    ['<!doctype html><script>', null],
    ['<svg xmlns="http://www.w3.org/2000/svg">', null],
    ['\x89PNG', null],
  ])('a beginning: %j', (start, type) => expect(sniffMediaType(bytes(start))).toBe(type))
})

describe('addresses', () => {
  // `::ffff:7f00:1` holds an IPv4 address in hex: 0x7f00 splits into 127 and 0, a loopback
  // address. An empty host counts as local too.
  it.each([
    'localhost',
    'LOCALHOST.',
    'shop.localhost',
    'printer.local.',
    '127.0.0.1',
    '10.1.2.3',
    '192.168.0.5',
    '172.20.0.1',
    '169.254.169.254',
    '0.0.0.0',
    '',
    '::',
    '[::1]',
    'fd00::1',
    'fe80::1',
    '::ffff:127.0.0.1',
    '::ffff:7f00:1',
    '[::ffff:192.168.0.1]',
  ])('never leads to the local network: %s', (host) => expect(isPrivateHost(host)).toBe(true))

  // Near misses: 172.32 lies just past the private range 16 to 31, and `fcbarcelona.com` has no
  // colon, so the IPv6 prefixes are not applied to it.
  it.each([
    'www.example.com',
    '8.8.8.8',
    '172.32.0.1',
    '[2606:4700::1111]',
    '::ffff:808:808',
    'fcbarcelona.com',
    'fd1.example',
    'mylocalhost',
  ])('leads out: %s', (host) => expect(isPrivateHost(host)).toBe(false))

  it('compares web addresses in one form', () => {
    expect(canonicalUrl(' HTTPS://Shop.Example:443/a/../B?x=%2f#top\n')).toBe('https://shop.example/B?x=%2f')
    // 2130706433 is 127 × 2^24 + 1, which the URL parser rewrites in dotted form.
    expect(canonicalUrl('http://2130706433/')).toBe('http://127.0.0.1/')
    expect(canonicalUrl('javascript:alert(1)')).toBeNull()
  })

  it.each([
    ['/Users/나/사진 1.png'],
    ['C:\\Users\\나\\영상.mp4'],
    ['https://example.com/a.png?q=1&r=2'],
    ['file:///Users/me/a.png'],
  ])('survive the way through a media address: %s', (source) => {
    expect(normalizeSource(source)).toBe(source)
    const mediaUrl = toMediaUrl(source)
    expect(mediaUrl).toBe(`wfmedia://media/${Buffer.from(source).toString('base64url')}`)
    expect(fromMediaUrl(mediaUrl)).toBe(source)
  })

  it.each(['javascript:alert(1)', 'data:image/png;base64,AAA', './relative.png', ''])('get no card: %s', (source) =>
    expect(normalizeSource(source)).toBeNull(),
  )
  it.each(['https://example.com/a.png', 'wfmedia://media/', 'wfmedia://media/*', ''])('are no media: %s', (address) =>
    expect(fromMediaUrl(address)).toBeNull(),
  )
})

// `-200` of 1000 bytes starts at 1000 - 200 = 800. The 400 nines become Infinity, which is capped
// at 999. `-0` would start at 1000, past the last byte, so it gives null.
it.each([
  ['bytes=0-99', 1000, { start: 0, end: 99 }],
  ['bytes=500-', 1000, { start: 500, end: 999 }],
  ['bytes=-200', 1000, { start: 800, end: 999 }],
  ['bytes=-5000', 1000, { start: 0, end: 999 }],
  ['bytes=0-5000', 1000, { start: 0, end: 999 }],
  [`bytes=0-${'9'.repeat(400)}`, 1000, { start: 0, end: 999 }],
  ['bytes=2000-3000', 1000, null],
  ['bytes=5-2', 1000, null],
  ['bytes=-0', 1000, null],
  ['bytes=-', 1000, null],
  ['bytes=0-1,4-5', 1000, null],
  ['bytes=0-', 0, null],
  [null, 1000, null],
])('reads the range %s of %i bytes', (header, size, range) => expect(parseRange(header, size)).toEqual(range))

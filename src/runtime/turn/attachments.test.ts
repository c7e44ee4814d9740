/*
 * Runs the attachment builder on real files in a temporary folder and checks which prompt blocks
 * and refusals come back. The table covers one attachment per row, with a stub in place of the
 * picture converter. The two tests after it look at what the builder saves: the converted copy of
 * a table, and the names of pasted pictures. The rows write their files while the module loads, so
 * the folder and the helpers have to exist before the table.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { sniffMediaType } from '../../shared/media-rules.js'
import type { ChatAttachment } from '../../shared/prompts.js'
import type { ResourceLink } from '../../shared/sessions.js'
import { createUserInput } from '../outside/user-input.js'
import { buildAttachmentBlocks } from './attachments.js'

/**
 * Made at load, not in a hook, because the table's rows already write into it before any hook
 * runs.
 */
const home = mkdtempSync(join(tmpdir(), 'attachments-'))
const kept = join(home, 'kept')
afterAll(() => rmSync(home, { recursive: true }))
// Vitest calls a function that a beforeEach hook returns as its cleanup. The mock is a function,
// so void keeps it from being returned.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}))

const png = (size = 20) => Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.alloc(size)])
/**
 * All rows write before the first test runs, so two rows may share a name only if their bytes are
 * equal, as with 배너.png.
 */
const file = (name: string, bytes: Buffer | string) => {
  writeFileSync(join(home, name), bytes)
  return { kind: 'path' as const, path: join(home, name), name }
}
const image = { type: 'image', mimeType: 'image/png' }
/**
 * The URL form escapes spaces and the # in a name such as 매출 #1.csv; a plain path wouldn't match.
 */
const link = (name: string) => ({ type: 'resource_link', name, uri: pathToFileURL(join(home, name)).href })
const pasted = (bytes: Buffer, name = 'pasted.png') => ({ kind: 'data' as const, data: bytes.toString('base64'), name })
const named = (name: string) => ({ type: 'text', text: expect.stringContaining(`[@${name}](${link(name).uri})`) })
const header = (hex: string) => Buffer.concat([Buffer.from(hex, 'hex'), Buffer.alloc(20)])
const jpeg = header('ffd8ffe0')
/**
 * Carries the stub's bytes, so a row that expects it fails when the original picture is sent
 * unchanged.
 */
const converted = { type: 'image', mimeType: 'image/jpeg', data: jpeg.toString('base64') }
const page = header('89504e470d0a1a0a0000000d494844520000035c00003a98')
const cp949 = Buffer.from('c1d6b9ae2c34360a', 'hex')
/**
 * Latin-1 writes the four high characters as single bytes, which isn't valid UTF-8. Only so does
 * the file get past the UTF-8 check and reach the one for %PDF.
 */
const pdf = Buffer.from('%PDF-1.3\n%\x93\x8c\x8b\x9e made by a program\n', 'latin1')
const options = {
  folder: kept,
  // An AVIF picture gives no pieces, like one that can't be read, the long page gives three, and
  // any other gives one.
  convert: async (picture: Buffer) =>
    sniffMediaType(picture) === 'image/avif' ? [] : Array(picture.equals(page) ? 3 : 1).fill(jpeg),
}

// The row with the long name checks the cut to 60 characters: 56 Korean letters and .png take 172
// bytes, and the time and UUID before them 51, so 223 stay below a limit of 255.
test.each<[string, ChatAttachment, boolean, object[]]>([
  ['a picture', file('배너.png', png()), true, [image]],
  ['a picture for an agent that takes none', file('배너.png', png()), false, [link('배너.png')]],
  ['a large picture', file('큰 배너.png', png(6_000_000)), true, [converted]],
  [
    'the picture of a sharp screen',
    file('화면.png', header('89504e470d0a1a0a0000000d4948445200000b4000000708')),
    true,
    [converted],
  ],
  ['a small photo of a camera', file('사진.jpg', header('ffd8ffe10022457869660000')), true, [converted]],
  ['a picture too large to read', file('너무 큰 배너.png', png(21 * 1024 * 1024)), true, [named('너무 큰 배너.png')]],
  ['a moving picture', file('움직임.gif', header('474946383961')), true, [converted]],
  [
    'a long page',
    file('상세.png', page),
    true,
    [{ text: expect.stringContaining("3장은 '상세.png'") }, converted, converted, converted],
  ],
  ['a picture that no model reads', file('배너.bmp', header('424d')), true, [converted]],
  ['a broken picture', file('깨진.avif', Buffer.from('0000ftypavif0000')), true, [link('깨진.avif')]],
  ['a text that calls itself a picture', file('가짜.png', 'text'), true, [link('가짜.png')]],
  ['a table', file('매출 #1.csv', '주문,46'), true, [link('매출 #1.csv')]],
  [
    'a table of Korean Excel',
    file('주문.csv', cp949),
    true,
    [{ text: expect.stringContaining(`원본: ${join(home, '주문.csv')}`) }, { type: 'resource_link', name: '주문.csv' }],
  ],
  ['a document without other bytes than text', file('명세서.pdf', pdf), true, [link('명세서.pdf')]],
  ['a large document', file('안내.pdf', Buffer.alloc(6_000_000)), true, [named('안내.pdf')]],
  ['a file that has gone', { kind: 'path', path: join(home, 'gone'), name: 'gone' }, true, []],
  ['a relative path', { kind: 'path', path: 'a.png', name: 'a.png' }, true, []],
  ['a pasted picture', pasted(png()), true, [image]],
  ['a picture with a long name', pasted(png(), `${'봄'.repeat(90)}.png`), false, [{ type: 'resource_link' }]],
  ['a pasted page', pasted(Buffer.from('<html>')), true, []],
])('%s', async (_name, attachment, supportsImagePrompt, expected) => {
  const { blocks, refusals } = await buildAttachmentBlocks([attachment], { ...options, supportsImagePrompt })
  // Arrays must agree in length, while each object may have more fields than expected, such as the
  // path of an image.
  expect(blocks).toMatchObject(expected)
  expect(refusals).toHaveLength(expected.length > 0 ? 0 : 1)
})

test('the agent may read the copy of a Korean table, which is in UTF-8, also after a restart', async () => {
  // The first block is the note about the original, so the copy's link is the second.
  const { blocks } = await buildAttachmentBlocks([file('주문.csv', cp949)], { ...options, supportsImagePrompt: true })
  const copy = fileURLToPath((blocks[1] as ResourceLink).uri)
  expect(readFileSync(copy, 'utf8')).toBe('주문,46\n')
  // This new object was never told of an attachment, so the permission can't depend on an earlier
  // call.
  expect(createUserInput(null, home, kept).mayRead(copy)).toBe(true)
})

test('the agent learns the file of each picture, and a pasted one is kept under a safe name', async () => {
  // Earlier rows saved their copies here too, and the listing below must hold only this test's
  // files.
  rmSync(kept, { recursive: true, force: true })
  const banner = file('배너.png', png())
  // Twelve attachments against a limit of ten: the banner and nine pasted pictures are sent, and
  // the last two share one refusal.
  const attachments = [banner, ...Array.from({ length: 11 }, () => pasted(png(), '../../봄 배너: 1.png'))]
  const sent = await buildAttachmentBlocks(attachments, { ...options, supportsImagePrompt: true })
  const names = readdirSync(kept)
  expect(names[0]).toMatch(/^\d+-[\w-]{36}-봄 배너_ 1\.png$/)
  expect(readFileSync(join(kept, names[0]!))).toEqual(png())
  // Sorted on both sides, because the random part of the names makes the folder's order differ
  // from that of the attachments.
  expect(sent.pictures.sort()).toEqual([banner.path, ...names.map((name) => join(kept, name))].sort())
  expect([sent.blocks.length, sent.refusals]).toEqual([10, ['첨부는 한 번에 10개까지 보낼 수 있어요.']])
})

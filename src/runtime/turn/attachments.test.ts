import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import type { ChatAttachment } from '../../shared/prompts.js'
import { buildAttachmentBlocks } from './attachments.js'

const home = mkdtempSync(join(tmpdir(), 'attachments-'))
const kept = join(home, 'kept')
afterAll(() => rmSync(home, { recursive: true }))
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}))

const png = (size = 20) => Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.alloc(size)])
const file = (name: string, bytes: Buffer | string) => {
  writeFileSync(join(home, name), bytes)
  return { kind: 'path' as const, path: join(home, name), name }
}
const image = { type: 'image', mimeType: 'image/png' }
const link = (name: string) => ({ type: 'resource_link', name, uri: pathToFileURL(join(home, name)).href })
const pasted = (bytes: Buffer, name = 'pasted.png') => ({ kind: 'data' as const, data: bytes.toString('base64'), name })
const large = png(6 * 1024 * 1024)
const bmp = Buffer.concat([Buffer.from('BM'), Buffer.alloc(20)])
/** Reads BMP only. */
const options = { folder: kept, convert: async (picture: Buffer) => (picture.equals(bmp) ? png() : null) }

test.each<[string, ChatAttachment, boolean, object | null]>([
  ['a picture', file('배너.png', png()), true, image],
  ['a picture for an agent that takes none', file('배너.png', png()), false, link('배너.png')],
  ['a large picture', file('큰 배너.png', large), true, link('큰 배너.png')],
  ['a picture that no model reads', file('배너.bmp', bmp), true, image],
  ['a broken picture', file('깨진.avif', Buffer.from('0000ftypavif0000')), true, link('깨진.avif')],
  ['a text that calls itself a picture', file('가짜.png', 'text'), true, link('가짜.png')],
  ['a table', file('매출 #1.csv', 'a,b'), true, link('매출 #1.csv')],
  ['a file that has gone', { kind: 'path', path: join(home, 'gone'), name: 'gone' }, true, null],
  ['a relative path', { kind: 'path', path: 'a.png', name: 'a.png' }, true, null],
  ['a pasted picture', pasted(png()), true, image],
  ['a picture with a long name', pasted(png(), `${'봄'.repeat(90)}.png`), false, { type: 'resource_link' }],
  ['a pasted page', pasted(Buffer.from('<html>')), true, null],
])('%s', async (_name, attachment, supportsImagePrompt, block) => {
  const { blocks, refusals } = await buildAttachmentBlocks([attachment], { ...options, supportsImagePrompt })
  expect(blocks).toMatchObject(block ? [block] : [])
  expect(refusals).toHaveLength(block ? 0 : 1)
})

test('the agent learns the file of each picture, and a pasted one is kept under a safe name', async () => {
  rmSync(kept, { recursive: true, force: true })
  const banner = file('배너.png', png())
  const attachments = [banner, ...Array.from({ length: 11 }, () => pasted(png(), '../../봄 배너: 1.png'))]
  const sent = await buildAttachmentBlocks(attachments, { ...options, supportsImagePrompt: true })
  const names = readdirSync(kept)
  expect(names[0]).toMatch(/^\d+-[\w-]{36}-봄 배너_ 1\.png$/)
  expect(readFileSync(join(kept, names[0]!))).toEqual(png())
  expect(sent.pictures.sort()).toEqual([banner.path, ...names.map((name) => join(kept, name))].sort())
  expect([sent.blocks.length, sent.refusals]).toEqual([10, ['첨부는 한 번에 10개까지 보낼 수 있어요.']])
})

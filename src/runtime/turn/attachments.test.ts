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

test.each<[string, ChatAttachment, boolean, object | null]>([
  ['a picture', file('배너.png', png()), true, image],
  ['a picture for an agent that takes none', file('배너.png', png()), false, link('배너.png')],
  ['a large picture', file('큰 배너.png', large), true, link('큰 배너.png')],
  ['a text that calls itself a picture', file('가짜.png', 'text'), true, link('가짜.png')],
  ['a table', file('매출 #1.csv', 'a,b'), true, link('매출 #1.csv')],
  ['a file that has gone', { kind: 'path', path: join(home, 'gone'), name: 'gone' }, true, null],
  ['a relative path', { kind: 'path', path: 'a.png', name: 'a.png' }, true, null],
  ['a pasted picture', pasted(png()), true, image],
  ['a picture with a long name', pasted(png(), `${'봄'.repeat(90)}.png`), false, { type: 'resource_link' }],
  ['a pasted page', pasted(Buffer.from('<html>')), true, null],
])('%s', async (_name, attachment, supportsImagePrompt, block) => {
  const sent = await buildAttachmentBlocks([attachment], { supportsImagePrompt, folder: kept })
  expect(sent).toMatchObject(block ? { blocks: [block], dropped: [] } : { blocks: [], dropped: [attachment.name] })
})

test('a pasted picture that can only be sent as a file is kept under a safe name', async () => {
  rmSync(kept, { recursive: true, force: true })
  const attachments = Array.from({ length: 12 }, () => pasted(png(), '../../봄 배너: 1.png'))
  const { blocks, dropped } = await buildAttachmentBlocks(attachments, { supportsImagePrompt: false, folder: kept })
  expect([blocks.length, dropped.length]).toEqual([10, 2])
  const names = readdirSync(kept)
  expect(names).toHaveLength(10)
  expect(names[0]).toMatch(/^\d+-[\w-]{36}-봄 배너_ 1\.png$/)
  expect(readFileSync(join(kept, names[0]!))).toEqual(png())
  expect(blocks.map((one) => 'uri' in one && one.uri)).toContain(pathToFileURL(join(kept, names[0]!)).href)
})

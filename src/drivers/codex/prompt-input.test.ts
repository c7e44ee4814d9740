/*
 * Checks that a plain string becomes one text item, and that a list of blocks keeps its order,
 * with an image as a data URL and a link as Markdown text.
 */
import { expect, it } from 'vitest'
import { toCodexInput } from './prompt-input.js'

it('writes a prompt in the form of Codex', () => {
  const text = (value: string) => ({ type: 'text', text: value, text_elements: [] })
  expect(toCodexInput('안녕')).toEqual([text('안녕')])
  expect(
    toCodexInput([
      { type: 'image', data: 'AAAA', mimeType: 'image/png' },
      { type: 'resource_link', name: 'a.pdf', uri: 'file:///a.pdf' },
    ]),
  ).toEqual([{ type: 'image', url: 'data:image/png;base64,AAAA' }, text('[@a.pdf](file:///a.pdf)')])
})

/*
 * Checks how files become the attachments of a message, and which files of a paste are taken. The
 * store under test is the real one; attach() only swaps in a fake path lookup and reader, so no
 * disk or FileReader is needed. Reading is asynchronous, so the tests of the store await `added`
 * before they look at its state or notices.
 */
import { expect, test } from 'vitest'
import { createAttachments } from './attachments.js'
import { pastedFiles } from './file-drop.js'

const file = (name: string, { type = '', size = 3 } = {}) => ({ name, type, size }) as File
/**
 * An empty path makes addFiles fall back to the bytes, so a file's name decides its route here.
 */
const onDisk = ({ name }: File) => (name.startsWith('disk') ? `/shop/${name}` : '')

function attach(files: File[], read = async ({ name }: File) => `bytes of ${name}`) {
  const notices: string[] = []
  const attachments = createAttachments(
    () => {},
    (text) => notices.push(text),
    { filePath: onDisk, read },
  )
  return { attachments, notices, added: attachments.addFiles(files) }
}

test('files travel by their path, pasted ones with their bytes', async () => {
  // The size limit holds only for files without a path: the 900 MB one passes, the 6 MB picture is
  // dropped with a notice. The last file has neither name nor type and gets the defaults for both.
  const { attachments, notices, added } = attach([
    file('disk.pdf', { size: 900_000_000 }),
    file('화면.png', { type: 'image/png', size: 6_000_000 }),
    file('', { type: '' }),
  ])
  await added
  attachments.setScreenRead(true)
  const taken = attachments.takeAttachments()
  expect(notices).toEqual(['붙여넣은 파일이 너무 커요. 5MB까지 돼요.'])
  expect(taken).toEqual({
    payload: [
      { kind: 'path', path: '/shop/disk.pdf', name: 'disk.pdf' },
      { kind: 'data', data: 'bytes of ', name: '붙여넣은 그림.png', mime: 'image/png' },
    ],
    shown: [
      { name: 'disk.pdf', source: '/shop/disk.pdf' },
      { name: '붙여넣은 그림.png', source: null },
      { name: '화면 읽기', source: null, screen: true },
    ],
    screen: true,
    browser: null,
  })
  expect(attachments.isEmpty).toBe(true)
})

test('ten files fit into a message, and one that cannot be read leaves the others', async () => {
  const names = Array.from({ length: 12 }, (_, index) => file(index === 1 ? 'broken' : `disk${index}`))
  const { attachments, notices, added } = attach(names, () => Promise.reject(new Error('파일을 읽지 못했어요.')))
  await added
  // The failed file takes no place, so disk10 is still the tenth and only disk11 is refused.
  expect(attachments.state.pending.map(({ name }) => name)).toEqual(
    [0, 2, 3, 4, 5, 6, 7, 8, 9, 10].map((index) => `disk${index}`),
  )
  expect(notices).toEqual(['파일을 읽지 못했어요.', '첨부는 한 번에 10개까지예요.'])
})

test.each([
  ['a screenshot', [file('image.png')], ['Files'], ['image.png']],
  ['cells of a table, with a picture of them', [file('image.png')], ['text/plain', 'text/html', 'Files'], []],
  ['a file from the desktop, with its name', [file('disk.pdf')], ['text/plain', 'Files'], ['disk.pdf']],
])('a paste of %s', (_name, files, types, taken) => {
  const content = { files: files as unknown as FileList, types }
  expect(pastedFiles(content, onDisk).map(({ name }) => name)).toEqual(taken)
})

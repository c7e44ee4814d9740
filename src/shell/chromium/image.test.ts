import { expect, test } from 'vitest'
import { openShell } from '../../../test/support/open-shell.js'
import { decodePng } from './png.js'

test('a picture of a page is made smaller without losing its colours', async () => {
  const { shell } = await openShell()
  const view = new shell.WebContentsView()
  view.setBounds({ x: 0, y: 0, width: 400, height: 200 })
  const halves = 'linear-gradient(90deg, rgb(200 0 40) 50%25, rgb(0 90 250) 50%25)'
  await view.webContents.loadURL(`data:text/html,<body style="background:${halves}">`)
  const picture = await view.webContents.capturePage()
  const small = picture.resize({ width: 100 })
  const { data } = decodePng(small.toPNG())!
  const pixel = (x: number, y: number) => [...data.subarray((y * 100 + x) * 4, (y * 100 + x) * 4 + 4)]
  expect([picture.getSize(), small.getSize()]).toEqual([
    { width: 400, height: 200 },
    { width: 100, height: 50 },
  ])
  expect([pixel(10, 45), pixel(90, 5)]).toEqual([
    [200, 0, 40, 255],
    [0, 90, 250, 255],
  ])
  expect(shell.nativeImage.createFromPath(import.meta.filename).isEmpty()).toBe(true)
}, 60_000)

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { openVideo } from '../../media/video/open-video.js'
import { PRODUCT_DOMAIN } from '../../shared/product-constants.js'
import { createCleanUp } from '../clean-up.js'
import { addVideo } from './video.js'

test('the editor requests are refused for every page but those of the web app', async () => {
  const userDataDir = mkdtempSync(join(tmpdir(), 'video-'))
  const cleanUp = createCleanUp()
  onTestFinished(() => {
    cleanUp.run()
    rmSync(userDataDir, { recursive: true })
  })
  const handlers = new Map<string, (event: object) => unknown>()
  const services = { shell: { app: { getVersion: () => '1.0.0' } }, userDataDir }
  addVideo(
    services as never,
    { cleanUp, requests: { handle: handlers.set.bind(handlers) } } as never,
    openVideo(userDataDir),
  )

  const from = (url?: string) => ({ senderFrame: url ? { url } : null })
  expect(await handlers.get('wrenfieldDesktop.listProjects')?.(from(`https://shop.${PRODUCT_DOMAIN}/video`))).toEqual(
    [],
  )
  const editorRequests = [...handlers].filter(([name]) => name.startsWith('wrenfieldDesktop.'))
  for (const url of [`https://${PRODUCT_DOMAIN}.login.example/`, 'file:///offline.html', undefined]) {
    for (const [, handler] of editorRequests)
      expect(() => handler(from(url))).toThrow('렌필드 화면에서만 쓸 수 있어요.')
  }
})

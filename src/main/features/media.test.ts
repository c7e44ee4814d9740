/*
 * Tests saving a medium by calling the registered handler directly, with a fake bridge and dialog
 * but a real media server and real files. One handler goes through an unknown address, a cancelled
 * dialog, a successful copy and a failed copy, in that order.
 */
import { copyFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, it } from 'vitest'
import { createMediaServer } from '../../media/media-server.js'
import { createUrlLedger } from '../../media/url-ledger.js'
import type { Services } from '../../runtime/services.js'
import { connectMediaRequests } from './media.js'

const picture = fileURLToPath(new URL('../../renderer/icons/brand.png', import.meta.url))

it('saves a medium where the user wants it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'wfd-save-'))
  // The name has no extension, so the `.png` in the proposal has to come from elsewhere than the
  // name.
  const source = join(folder, '봄 배너')
  copyFileSync(picture, source)
  const handlers: Record<string, (event: null, source: string) => unknown> = {}
  const proposals: unknown[] = []
  // The dialog reads this variable when it opens, so each step sets the user's next answer here.
  let choice = { canceled: true, filePath: '' }
  connectMediaRequests(
    {
      bridge: { handle: (name: string, handler: never) => Object.assign(handlers, { [name]: handler }) },
      shell: {
        app: { getPath: () => folder },
        dialog: {
          async showSaveDialog(_window: unknown, { defaultPath }: { defaultPath: string }) {
            proposals.push(defaultPath)
            return choice
          },
        },
      },
    } as unknown as Services,
    createMediaServer({ cacheDir: join(folder, 'cache'), ledger: createUrlLedger() }),
  )
  const save = (path: string) => handlers['agent.saveMedia']!(null, path)
  try {
    expect(await save('https://made.up/a.png')).toEqual({ ok: false, error: '확인되지 않은 주소예요.' })
    expect(await save(source)).toEqual({ ok: false, canceled: true })
    choice = { canceled: false, filePath: join(folder, '배너.png') }
    expect(await save(source)).toEqual({ ok: true, path: choice.filePath })
    expect(readFileSync(choice.filePath).equals(readFileSync(picture))).toBe(true)
    // The folder `missing` does not exist, which makes the copy fail.
    choice.filePath = join(folder, 'missing', '배너.png')
    expect(await save(source)).toEqual({ ok: false, error: '저장하지 못했어요.' })
    // Four requests lead to three proposals: the unknown address is refused before a dialog opens.
    expect(proposals).toEqual(Array(3).fill(join(folder, '봄 배너.png')))
  } finally {
    rmSync(folder, { recursive: true })
  }
})

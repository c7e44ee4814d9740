/*
 * Runs the restore against a real conversation store in a temporary folder, with the server's
 * answer passed in as a function. The marker file lies in the same folder, so a second call within
 * a test sees which ids the first one handled, while each test starts without any.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { restoreConversations } from './conversation-restore.js'
import { type ConversationStore, makeConversationStore } from './conversation-store.js'

let folder: string
let store: ConversationStore
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'conversation-restore-'))
  store = makeConversationStore(folder)
})
afterEach(() => rmSync(folder, { recursive: true }))

const restore = (request: () => Promise<Response | null>) =>
  restoreConversations({ memberId: 'm1', request, store, markerFile: join(folder, 'conversation-restore.json') })
const offer = (...conversations: unknown[]) => restore(async () => Response.json({ conversations }))
const conversation = (id: string, text = '지난주 쿠폰 결과를 알려줘') => ({ id, items: [{ kind: 'user', text }] })

it('takes in each conversation once, never over one that is here', async () => {
  store.importRecord(conversation('a-1', '원래 대화') as never)
  // The first three have no id and are skipped, and `../x` is refused. `a-1` exists, so it is
  // marked as handled but not counted. `c-3` has no message and is refused without a mark. That
  // leaves `b-2` as the one import.
  const offered = [
    null,
    3,
    'x',
    conversation('../x'),
    conversation('a-1'),
    conversation('b-2'),
    { id: 'c-3', items: [] },
  ]
  expect(await offer(...offered)).toEqual({ imported: 1, retry: false })
  expect(store.load('a-1')?.items).toEqual(conversation('a-1', '원래 대화').items)

  // The user deletes what was restored; the support team mends what was refused.
  store.remove('a-1')
  store.remove('b-2')
  // Both removed ids are in the marker file by now; only `c-3` is still open, and this time it has
  // a message.
  expect(await offer(conversation('a-1'), conversation('b-2'), conversation('c-3'))).toEqual({
    imported: 1,
    retry: false,
  })
  expect(store.list().map(({ id }) => id)).toEqual(['c-3'])
})

it('asks for another attempt only while there is no answer', async () => {
  // The status of this response is fine, but reading its text rejects, which has to count as no
  // answer.
  const broken = new ReadableStream({ start: (body) => body.error(new Error('connection lost')) })
  const answers: [() => Response | null, boolean][] = [
    [() => null, true],
    [() => Response.error(), true],
    [() => new Response('', { status: 401 }), true],
    [() => Response.redirect('https://shop.test/login', 303), true],
    [() => new Response(broken), true],
    [() => new Response('<html>'), false],
    [() => Response.json({ conversations: [] }), false],
  ]
  for (const [answer, retry] of answers) expect(await restore(async () => answer())).toEqual({ imported: 0, retry })
})

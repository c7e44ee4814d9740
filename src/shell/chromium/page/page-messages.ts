import { randomUUID } from 'node:crypto'
import { preloadScript, RELAY_BINDING, RELAY_WORLD, relayScript } from '../preload/page-scripts.js'
import { valueCodec } from '../preload/value-codec.js'
import { deliverByFile, LONG_TEXT } from './deliver-by-file.js'
import type { GivenFile } from './given-files.js'
import type { PageTarget } from './page-target.js'

interface ExecutionContext {
  id: number
  name: string
  auxData?: { frameId?: string }
}

/**
 * The message channel between the preload script of one page and the main process. Messages keep their order in both
 * directions and are sent in batches.
 */
export function createPageMessages(
  page: PageTarget,
  preload: string,
  { receive, answers }: { receive(message: unknown[]): void; answers(): string },
) {
  const secret = randomUUID()
  let context: number | null = null
  /** A counter, since a new renderer process reuses context ids. */
  let documents = 0
  let waiting: string[] = []
  let sending = false
  let known = ''
  let scripts: Promise<string[]> = Promise.resolve([])

  page.on<{ context: ExecutionContext }>('Runtime.executionContextCreated', ({ context: { id, name, auxData } }) => {
    if (name !== RELAY_WORLD || auxData?.frameId !== page.mainFrameId) return
    context = id
    documents += 1
    // Queued messages were meant for the previous document.
    waiting = known ? [known] : []
    void flush()
  })
  const forget = (id: number | null) => {
    if (id === null || id === context) context = null
  }
  page.on<{ executionContextId: number }>('Runtime.executionContextDestroyed', (event) =>
    forget(event.executionContextId),
  )
  page.on('Runtime.executionContextsCleared', () => forget(null))
  page.on<{ name: string; payload: string; executionContextId: number }>('Runtime.bindingCalled', (event) => {
    if (event.name !== RELAY_BINDING || event.executionContextId !== context) return
    for (const message of valueCodec.decode(event.payload) as unknown[][]) receive(message)
  })

  async function deliver(executionContextId: number, batch: string) {
    const addressee = documents
    if (batch.length >= LONG_TEXT) {
      const hasArrived = await deliverByFile(page, executionContextId, batch, 'deliver').catch(() => false)
      if (hasArrived || addressee !== documents || context === null) return
    }
    await page.call('Runtime.callFunctionOn', {
      executionContextId,
      functionDeclaration: '(text) => deliver(text)',
      arguments: [{ value: batch }],
      silent: true,
    })
  }

  async function flush() {
    if (sending) return
    sending = true
    while (waiting.length > 0 && context !== null) {
      // Before the messages: a page that is notified of a change and then queries it must get the new answer.
      refresh()
      const batch = `[${waiting.join()}]`
      waiting = []
      // Fails only when the document has been replaced, and then the messages are obsolete.
      await deliver(context, batch).catch(() => {})
    }
    sending = false
  }

  async function replaceScripts(before: Promise<string[]>) {
    const added = await Promise.all(
      [
        { source: relayScript(secret, `[${known}]`), worldName: RELAY_WORLD },
        { source: preloadScript(secret, preload) },
      ].map((script) => page.call<{ identifier: string }>('Page.addScriptToEvaluateOnNewDocument', script)),
    )
    for (const identifier of await before) page.send('Page.removeScriptToEvaluateOnNewDocument', { identifier })
    return added.map(({ identifier }) => identifier)
  }

  /** Updates the cached answers in the page, and in the scripts for its next document. */
  function refresh() {
    const latest = answers()
    if (latest === known) return
    known = latest
    waiting.unshift(latest)
    scripts = replaceScripts(scripts)
    scripts.catch(() => {})
  }

  return {
    start() {
      page.send('Runtime.addBinding', { name: RELAY_BINDING, executionContextName: RELAY_WORLD })
      refresh()
    },
    /** Resolves when the next document is going to start with the latest answers. */
    async ready() {
      refresh()
      await scripts
    },
    send(...message: unknown[]) {
      if (context === null) return
      waiting.push(valueCodec.encode(['message', ...message]))
      void flush()
    },
    /** Sends the page the paths of the files that it is about to receive; resolves when they have arrived. */
    async sendFilePaths(files: readonly GivenFile[]) {
      if (context !== null) await deliver(context, `[${valueCodec.encode(['files', files])}]`).catch(() => {})
    },
  }
}

import { EventEmitter } from 'node:events'
import type { Shell, ShellFrame, ShellSyncMessageEvent, ShellWebContents } from '../shell.js'
import { valueCodec } from './preload/value-codec.js'

type SenderFrame = () => ShellFrame | null

/**
 * The main process's side of all messages. A page can't block on a reply here, so the answers to synchronous queries
 * are computed in advance and cached in each page.
 */
export function createIpcMain(queries: readonly string[]) {
  const events = new EventEmitter().setMaxListeners(0)

  const eventOf = (sender: ShellWebContents, frame: SenderFrame): ShellSyncMessageEvent => ({
    sender,
    get senderFrame() {
      return frame()
    },
    returnValue: undefined,
  })

  return {
    ipcMain: { on: events.on.bind(events) } satisfies Shell['ipcMain'],
    receive(sender: ShellWebContents, frame: SenderFrame, [channel, ...values]: unknown[]) {
      events.emit(String(channel), eventOf(sender, frame), ...values)
    },
    /** The current answers to all queries, encoded for comparing and sending. */
    answers(sender: ShellWebContents, frame: SenderFrame): string {
      const answered = queries.flatMap((channel) => {
        const event = eventOf(sender, frame)
        return events.emit(channel, event) ? [[channel, event.returnValue]] : []
      })
      return valueCodec.encode(['answers', Object.fromEntries(answered)])
    },
  }
}

export type IpcMain = ReturnType<typeof createIpcMain>

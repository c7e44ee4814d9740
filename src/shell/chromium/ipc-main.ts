import { EventEmitter } from 'node:events'
import type { Shell, ShellSyncMessageEvent, ShellWebContents } from '../shell.js'
import { valueCodec } from './preload/value-codec.js'

/**
 * The main process's side of all messages. A page can't wait for an answer here, so the answers to synchronous queries
 * are asked for ahead and kept ready in each page.
 */
export function createIpcMain(queries: readonly string[]) {
  const events = new EventEmitter().setMaxListeners(0)

  const eventOf = (sender: ShellWebContents): ShellSyncMessageEvent => ({
    sender,
    senderFrame: sender.mainFrame,
    returnValue: undefined,
  })

  return {
    ipcMain: {
      on: events.on.bind(events),
      removeListener: events.removeListener.bind(events),
    } as Shell['ipcMain'],
    receive(sender: ShellWebContents, [channel, ...values]: unknown[]) {
      events.emit(String(channel), eventOf(sender), ...values)
    },
    /** What the queries are answered at this moment, as text to compare and to send. */
    answers(sender: ShellWebContents): string {
      const answered = queries.flatMap((channel) => {
        const event = eventOf(sender)
        return events.emit(channel, event) ? [[channel, event.returnValue]] : []
      })
      return valueCodec.encode(['answers', Object.fromEntries(answered)])
    },
  }
}

export type IpcMain = ReturnType<typeof createIpcMain>

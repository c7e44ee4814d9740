import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'

const IS_WINDOWS = process.platform === 'win32'
const ANSWER_MS = 10_000
/** A socket's address holds about a hundred bytes. */
const LONGEST_PATH = 100

function addressOf(folder: string) {
  const name = `wrenfield-${createHash('sha256').update(folder).digest('hex').slice(0, 16)}`
  if (IS_WINDOWS) return `\\\\.\\pipe\\${name}`
  const path = join(folder, 'instance.sock')
  return Buffer.byteLength(path) < LONGEST_PATH ? path : `/tmp/${name}`
}

/** Resolves with the answer of the copy that listens; null when there is none. */
const askOther = (address: string) =>
  new Promise<string | null>((resolve) => {
    let text = ''
    const socket = connect(address)
      .setEncoding('utf8')
      .setTimeout(ANSWER_MS, () => socket.destroy())
      .on('data', (data) => {
        text += data
      })
      .on('error', () => resolve(null))
      .on('close', () => resolve(text))
  })

export type HeldLock = Extract<Awaited<ReturnType<typeof lockInstance>>, { isHeld: true }>

/**
 * Electron's lock of a data folder: only one running copy of the app holds it. Whoever listens on the folder's socket is
 * that copy.
 */
export async function lockInstance(folder: string) {
  const address = addressOf(folder)
  let onSecond = () => {}
  let answer = ''
  const server = createServer((socket) => {
    socket.on('error', () => {}).end(answer)
    onSecond()
  })
  const listen = () =>
    new Promise<boolean>((resolve, reject) => {
      server
        .once('error', (error: NodeJS.ErrnoException) => (error.code === 'EADDRINUSE' ? resolve(false) : reject(error)))
        .listen(address, () => resolve(true))
    })
  while (!(await listen())) {
    const other = await askOther(address)
    if (other !== null) return { isHeld: false as const, answer: other }
    // Its app was killed.
    if (!IS_WINDOWS) rmSync(address, { force: true })
    await pause(50)
  }
  server.unref()
  return {
    isHeld: true as const,
    /** Another copy that tries to start gets `text`, such as the window's address, and `listener` is called. */
    follow(text: string, listener: () => void) {
      answer = text
      onSecond = listener
    },
  }
}

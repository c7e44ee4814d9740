import type { ToApp, ToPage } from '../protocol.js'

const FIRST_WAIT_MS = 200
const LONGEST_WAIT_MS = 2_000
/** Shorter interruptions are not shown. */
const QUIET_MS = 800

const LOST = '앱과 연결이 끊겼어요. 다시 연결하고 있어요…'
const ENDED = '앱을 끝냈어요. 이 창은 닫아도 돼요.'

/** The WebSocket to the app. Reconnects after an interruption, and shows a message during a longer one. */
export function connect(on: {
  open(): void
  message(message: ToPage): void
  picture(data: ArrayBuffer): void
  /** The message to show; null when connected. */
  state(sentence: string | null): void
}) {
  let socket: WebSocket | null = null
  let wait = FIRST_WAIT_MS
  let ended = false
  let notice: ReturnType<typeof setTimeout> | undefined

  const open = () => {
    const address = new URL('line', location.href)
    address.protocol = 'ws:'
    const next = new WebSocket(address)
    next.binaryType = 'arraybuffer'
    next.onopen = () => {
      socket = next
      wait = FIRST_WAIT_MS
      clearTimeout(notice)
      notice = undefined
      on.state(null)
      on.open()
    }
    next.onmessage = ({ data }) => {
      if (typeof data !== 'string') return on.picture(data)
      const message = JSON.parse(data) as ToPage
      if (message.type !== 'ended') return on.message(message)
      ended = true
      on.state(ENDED)
    }
    next.onclose = () => {
      socket = null
      if (ended) return
      notice ??= setTimeout(() => on.state(LOST), QUIET_MS)
      setTimeout(open, wait)
      wait = Math.min(wait * 1.5, LONGEST_WAIT_MS)
    }
  }
  open()
  // The font loads in subsets on demand, which is impossible once the app is unreachable.
  void document.fonts.load('500 15px "Pretendard Variable"', LOST + ENDED)

  return {
    send(message: ToApp) {
      socket?.send(JSON.stringify(message))
    },
  }
}

/** What can be uploaded of a drop or of the clipboard: no folder. */
export const filesOf = ({ items }: DataTransfer) =>
  [...items].flatMap((item) => (item.webkitGetAsEntry()?.isDirectory ? [] : (item.getAsFile() ?? [])))

/** Uploads files to the app's machine; resolves with their paths there. */
export async function upload(files: readonly File[]): Promise<string[]> {
  return Promise.all(
    files.map(async (file) => {
      const response = await fetch(`files?name=${encodeURIComponent(file.name)}`, { method: 'POST', body: file })
      if (!response.ok) throw new Error(`${file.name}: ${response.status}`)
      return ((await response.json()) as { path: string }).path
    }),
  )
}

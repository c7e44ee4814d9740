import type { BrowserContext } from '../../../shared/browser.js'
import { MAX_ATTACHMENTS, MAX_INLINE_BYTES } from '../../../shared/media-rules.js'
import { messageOf } from '../../../shared/message-of.js'
import type { ChatAttachment } from '../../../shared/prompts.js'
import type { CardDraft } from '../../../shared/task-cards.js'
import type { AttachedFile } from '../../../shared/transcript.js'

/** The content of one message beside its text. */
export interface MessageContent {
  payload: ChatAttachment[]
  /** What its bubble shows; the bytes of pasted files never reach the stored conversation. */
  shown: AttachedFile[]
  /** The agent reads the screen as the user sees it. */
  screen: boolean
  /** The page of the work browser that the message refers to; undefined for that of the latest words. */
  browser: BrowserContext | null | undefined
  /** The task card whose prompt the text is. */
  card?: CardDraft | null
}

export const NO_CONTENT: MessageContent = { payload: [], shown: [], screen: false, browser: null }

export type PendingAttachment = ChatAttachment & { id: number }
export interface AttachmentState {
  pending: readonly PendingAttachment[]
  screenRead: boolean
  browserContext: BrowserContext | null
}

const PASTED_NAME = '붙여넣은 그림.png'
const PASTED_TYPE = 'image/png'

/** Only a page can read a file that has no path. */
function readAsBase64(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onerror = () => reject(new Error('파일을 읽지 못했어요.'))
    reader.onload = () => resolve(String(reader.result).replace(/^[^,]*,/, ''))
    reader.readAsDataURL(file)
  })
}

/** Holds the attachments of the next message until it is sent. */
export function createAttachments(
  changed: (state: AttachmentState) => void,
  notice: (text: string, warn?: boolean) => void,
  { filePath, read = readAsBase64 }: { filePath: (file: File) => string; read?: (file: File) => Promise<string> },
) {
  let state: AttachmentState = { pending: [], screenRead: false, browserContext: null }
  let counter = 0

  function set(next: Partial<AttachmentState>) {
    state = { ...state, ...next }
    changed(state)
  }

  function addAttachment(attachment: ChatAttachment) {
    if (state.pending.length >= MAX_ATTACHMENTS) return notice(`첨부는 한 번에 ${MAX_ATTACHMENTS}개까지예요.`)
    set({ pending: [...state.pending, { ...attachment, id: ++counter }] })
  }

  return {
    get state() {
      return state
    },
    get isEmpty() {
      return state.pending.length === 0 && !state.screenRead
    },
    addAttachment,

    /** Adds dropped or pasted files: by their path if they have one, otherwise with their bytes. */
    async addFiles(files: Iterable<File>) {
      for (const file of files) {
        const path = filePath(file)
        if (path) {
          addAttachment({ kind: 'path', path, name: file.name || path })
          continue
        }
        if (file.size > MAX_INLINE_BYTES) {
          notice('붙여넣은 파일이 너무 커요. 5MB까지 돼요.', true)
          continue
        }
        try {
          const data = await read(file)
          addAttachment({ kind: 'data', data, name: file.name || PASTED_NAME, mime: file.type || PASTED_TYPE })
        } catch (error) {
          notice(messageOf(error), true)
        }
      }
    },

    remove: (id: number) => set({ pending: state.pending.filter((attachment) => attachment.id !== id) }),
    setScreenRead: (screenRead: boolean) => set({ screenRead }),
    setBrowserContext: (browserContext: BrowserContext | null) => set({ browserContext }),

    /** Returns all attachments for one message and clears them. The work browser's page stays for the next messages. */
    takeAttachments(): MessageContent {
      const { pending, screenRead: screen, browserContext: browser } = state
      const shown: AttachedFile[] = pending.map((one) => ({
        name: one.name,
        source: one.kind === 'path' ? one.path : null,
      }))
      if (screen) shown.push({ name: screenReadLabel(state), source: null, screen: true })
      set({ pending: [], screenRead: false })
      return { payload: pending.map(({ id, ...attachment }) => attachment), shown, screen, browser }
    },
  }
}

export const screenReadLabel = ({ browserContext }: AttachmentState) => (browserContext ? '페이지 읽기' : '화면 읽기')

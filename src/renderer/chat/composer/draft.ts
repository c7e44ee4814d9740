import type { ChatAttachment } from '../../../shared/prompts.js'
import { listOf, parseJson } from '../../../shared/read-value.js'
import { draftKeys, holdsDraftFiles } from '../../shared/draft-keys.js'

const PAUSE_MS = 300
/** All conversations share a storage of about five million characters, and pasted pictures are large. */
const MAX_FILES_LENGTH = 1_000_000

/** Stores the text of an unsent message. If the storage is full, attachments of unsent messages make room for it. */
function storeText(key: string, text: string) {
  for (;;) {
    try {
      return localStorage.setItem(key, text)
    } catch (error) {
      const files = Object.keys(localStorage).find(holdsDraftFiles)
      if (!files) throw error
      localStorage.removeItem(files)
    }
  }
}

/** Keeps the unsent message of a conversation, also while the app is closed. */
export function createDraft(
  input: HTMLTextAreaElement,
  attach: (file: ChatAttachment) => void,
  agent: Pick<typeof window.agent, 'draftChanged' | 'onSaveRequest'>,
  asksForSecret: () => boolean,
) {
  let keys: ReturnType<typeof draftKeys> | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let files: readonly ChatAttachment[] = []
  let hasDraft = false
  /** The stored message, which begins the text until the user edits it. */
  let restored = ''
  /** The text may answer a secret question. It is never stored, even after that question has ended. */
  let isSecret = false

  function save() {
    clearTimeout(timer)
    if (!keys || isSecret) return
    if (input.value) storeText(keys.text, input.value)
    else localStorage.removeItem(keys.text)
  }
  function report() {
    if (hasDraft === (input.value !== '' || files.length > 0)) return
    hasDraft = !hasDraft
    agent.draftChanged(hasDraft)
    // At once: the task list reads it to know whether this task is as good as a new one.
    save()
  }
  input.addEventListener('input', () => {
    isSecret = input.value !== '' && (isSecret || asksForSecret())
    clearTimeout(timer)
    timer = setTimeout(save, PAUSE_MS)
    report()
  })
  agent.onSaveRequest(save)
  for (const type of ['beforeunload', 'pagehide']) window.addEventListener(type, save)

  function saveFiles() {
    if (!keys) return
    const all = JSON.stringify(files)
    const onDisk = files.filter(({ kind }) => kind === 'path')
    try {
      if (files.length === 0) localStorage.removeItem(keys.files)
      else localStorage.setItem(keys.files, all.length > MAX_FILES_LENGTH ? JSON.stringify(onDisk) : all)
    } catch {
      // Without room, the attachments last as long as the page.
    }
  }

  return {
    /** Restores the message of this page's conversation. What has been typed meanwhile stays, below it. */
    open(conversationId: string) {
      if (keys || !conversationId) return
      keys = draftKeys(conversationId)
      restored = localStorage.getItem(keys.text) ?? ''
      const typed = input.value
      input.value = [restored, typed].filter(Boolean).join('\n')
      // Enter that was pressed before this meant only a part of it: as an edit, this keeps it from being sent.
      if (restored && typed) input.dispatchEvent(new Event('input'))
      else if (typed) timer = setTimeout(save)
      const earlier = listOf(parseJson(localStorage.getItem(keys.files) ?? '')) as ChatAttachment[]
      saveFiles()
      for (const file of earlier) attach(file)
      report()
    },
    isSecret: () => isSecret,
    /** The text from before this page was opened, as long as the user hasn't edited it. */
    restored: () => (input.value.startsWith(restored) ? restored : ''),
    saveFiles(pending: readonly ChatAttachment[]) {
      files = pending
      saveFiles()
      report()
    },
  }
}

import type { ChatAttachment } from '../../../shared/prompts.js'
import { createDraftFiles } from './draft-files.js'

const PAUSE_MS = 300

/** Keeps the unsent message of a conversation, also while the app is closed. */
export function createDraft(input: HTMLTextAreaElement, attach: (file: ChatAttachment) => void) {
  const stored = createDraftFiles()
  let conversation = ''
  let timer: ReturnType<typeof setTimeout> | undefined
  let files: readonly ChatAttachment[] = []
  /** What was stored has been attached again: from then on the message's files replace it. */
  let isRestored = false

  function save() {
    clearTimeout(timer)
    if (!conversation) return
    const key = `draft ${conversation}`
    if (input.value) localStorage.setItem(key, input.value)
    else localStorage.removeItem(key)
  }
  input.addEventListener('input', () => {
    clearTimeout(timer)
    timer = setTimeout(save, PAUSE_MS)
  })
  for (const type of ['beforeunload', 'pagehide']) window.addEventListener(type, save)

  function saveFiles() {
    if (isRestored) stored.save(conversation, files).catch((error) => console.warn('[draft]', error))
  }

  async function restoreFiles() {
    const earlier = await stored.load(conversation).catch(() => [])
    for (const file of earlier) attach(file)
    isRestored = true
    saveFiles()
  }

  return {
    /** Saves without the usual delay. Returns whether there is an unsent message. */
    save() {
      save()
      return input.value.trim() !== '' || files.length > 0
    },
    /** Restores the message of this page's conversation. A text that has been typed meanwhile replaces the stored one. */
    open(conversationId: string) {
      if (conversation || !conversationId) return
      conversation = conversationId
      input.value ||= localStorage.getItem(`draft ${conversation}`) ?? ''
      restoreFiles()
    },
    saveFiles(pending: readonly ChatAttachment[]) {
      files = pending
      saveFiles()
    },
  }
}

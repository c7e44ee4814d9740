import type { AppState } from '../../../shared/app-state.js'
import type { ChatAttachment } from '../../../shared/prompts.js'
import { listOf, parseJson } from '../../../shared/read-value.js'
import { draftKeys, holdsDraftFiles, storedDrafts } from '../../shared/draft-keys.js'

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
  /** It is known whose message this is. */
  let isNamed = false
  /** Another member has left one here, too. */
  let holdsOther = false
  /** The text may answer a secret question. It is never stored, even after that question has ended. */
  let isSecret = false

  function save() {
    clearTimeout(timer)
    if (!keys || isSecret) return
    if (input.value) storeText(keys.text, input.value)
    else localStorage.removeItem(keys.text)
  }
  function report() {
    if (hasDraft === (input.value !== '' || files.length > 0 || holdsOther)) return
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
    /**
     * Restores the message of this page's conversation. What has been typed meanwhile stays, below it. What was written
     * before anybody had signed in belongs to the first member.
     */
    open({ conversationId, memberId }: Pick<AppState, 'conversationId' | 'memberId'>) {
      if (!conversationId || isNamed || (keys && memberId === null)) return
      isNamed = memberId !== null
      const unnamed = draftKeys(conversationId, null)
      const places = keys ? [] : [unnamed]
      keys = draftKeys(conversationId, memberId)
      if (isNamed) places.push(keys)
      const texts = places.flatMap((place) => localStorage.getItem(place.text) || [])
      const earlier = places.flatMap((place) => listOf(parseJson(localStorage.getItem(place.files) ?? '')))
      const typed = input.value
      if (texts.length > 0) input.value = [...texts, typed].filter(Boolean).join('\n')
      // Enter that was pressed before this meant only a part of it: as an edit, this keeps it from being sent.
      if (texts.length > 0 && typed) input.dispatchEvent(new Event('input'))
      save()
      saveFiles()
      if (isNamed) for (const key of Object.values(unnamed)) localStorage.removeItem(key)
      const own = Object.values(keys)
      holdsOther = storedDrafts(conversationId).some((key) => !own.includes(key))
      for (const file of earlier) attach(file as ChatAttachment)
      report()
    },
    saveFiles(pending: readonly ChatAttachment[]) {
      files = pending
      saveFiles()
      report()
    },
  }
}

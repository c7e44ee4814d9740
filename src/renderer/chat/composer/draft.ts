import type { AppState } from '../../../shared/app-state.js'
import { draftKey, storedDrafts } from '../../shared/draft-keys.js'

const PAUSE_MS = 300

/** Keeps the unsent text of a conversation, also while the app is closed. */
export function createDraft(
  input: HTMLTextAreaElement,
  agent: Pick<typeof window.agent, 'draftChanged' | 'onSaveRequest'>,
  asksForSecret: () => boolean,
) {
  let key: string | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let hasDraft = false
  /** Whose message this is; null while nobody is signed in. */
  let writer: string | null = null
  /** Another member has left one here, too. */
  let holdsOther = false
  /** The text may answer a secret question. It is never stored, even after that question has ended. */
  let isSecret = false

  // Earlier versions also stored attachments, which would fill the storage that the texts need.
  for (const name of Object.keys(localStorage)) if (name.endsWith(' files')) localStorage.removeItem(name)

  function save() {
    clearTimeout(timer)
    if (!key || isSecret) return
    if (input.value) localStorage.setItem(key, input.value)
    else localStorage.removeItem(key)
  }
  function report() {
    if (hasDraft === (input.value !== '' || holdsOther)) return
    hasDraft = !hasDraft
    agent.draftChanged(hasDraft)
  }
  input.addEventListener('input', () => {
    isSecret = input.value !== '' && (isSecret || asksForSecret())
    clearTimeout(timer)
    timer = setTimeout(save, PAUSE_MS)
    report()
  })
  agent.onSaveRequest(save)
  for (const type of ['beforeunload', 'pagehide']) window.addEventListener(type, save)

  return {
    /**
     * Restores the message of this page's conversation. What has been typed meanwhile stays, below it. What is written
     * while nobody is signed in belongs to the next member.
     */
    open({ conversationId, memberId }: Pick<AppState, 'conversationId' | 'memberId'>) {
      if (!conversationId || (key && memberId === writer)) return
      if (writer !== null) {
        save()
        input.value = ''
        input.dispatchEvent(new Event('input'))
      }
      writer = memberId
      const unnamed = draftKey(conversationId, null)
      const places = key ? [] : [unnamed]
      key = draftKey(conversationId, memberId)
      if (writer !== null) places.push(key)
      const texts = places.flatMap((place) => localStorage.getItem(place) || [])
      const typed = input.value
      if (texts.length > 0) input.value = [...texts, typed].filter(Boolean).join('\n')
      // Enter that was pressed before this meant only a part of it: as an edit, this keeps it from being sent.
      if (texts.length > 0 && typed) input.dispatchEvent(new Event('input'))
      save()
      if (writer !== null) localStorage.removeItem(unnamed)
      holdsOther = storedDrafts(conversationId).some((one) => one !== key)
      report()
    },
  }
}

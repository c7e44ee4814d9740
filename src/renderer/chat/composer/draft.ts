const PAUSE_MS = 300

/** Keeps the unsent text of a conversation, also while the app is closed. */
export function createDraft(input: HTMLTextAreaElement) {
  let key: string | null = null
  let timer: ReturnType<typeof setTimeout> | undefined

  function save() {
    clearTimeout(timer)
    if (!key) return
    if (input.value) localStorage.setItem(key, input.value)
    else localStorage.removeItem(key)
  }
  input.addEventListener('input', () => {
    clearTimeout(timer)
    timer = setTimeout(save, PAUSE_MS)
  })
  for (const type of ['beforeunload', 'pagehide']) window.addEventListener(type, save)

  return {
    /** Saves without the usual delay. Returns whether there is unsent text. */
    save() {
      save()
      return input.value.trim() !== ''
    },
    /** Restores the text of this page's conversation, unless another one has been typed meanwhile. */
    open(conversationId: string) {
      if (key || !conversationId) return
      key = `draft ${conversationId}`
      input.value ||= localStorage.getItem(key) ?? ''
    },
  }
}

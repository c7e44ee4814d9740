import { el } from '../shared/elements.js'

/** One line above the conversation, until another one replaces it or it is no longer true. */
export function createNotices(box: HTMLElement) {
  /** Removes this line, if it is still there. */
  function end(text: string) {
    if (box.textContent === text) box.replaceChildren()
  }

  return {
    end,
    /** Returns what ends the notice. */
    show(text: string, warn = false) {
      // The same line again would be announced again.
      if (box.textContent !== text) box.replaceChildren(el('p', warn ? 'notice warn' : 'notice', text))
      return () => end(text)
    },
  }
}

export type Notices = ReturnType<typeof createNotices>

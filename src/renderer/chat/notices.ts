import { el } from '../shared/elements.js'

/** One line above the conversation, until another one replaces it or it is no longer true. */
export function createNotices(box: HTMLElement) {
  /** The last line about something that the user has just done. */
  let own = ''

  function keep(text: string, warn = false) {
    // The same line again would be announced again.
    if (box.textContent !== text) box.replaceChildren(el('p', warn ? 'notice warn' : 'notice', text))
  }

  return {
    /** Shows a line that the user's next message doesn't end. */
    keep,
    /** Shows a line about something that the user has just done, until her next message. */
    show(text: string, warn = false) {
      own = text
      keep(text, warn)
    },
    /** Removes the line that says this, or else the user's own, if it is still there. */
    end(text: string | null = own) {
      if (text && box.textContent?.endsWith(text)) box.replaceChildren()
    },
  }
}

export type Notices = ReturnType<typeof createNotices>

const MOST_MESSAGES = 5
const MOST_LETTERS = 200

/**
 * Evaluated in a page: returns the messages that it has shown and taken away again since the last call. The first call
 * starts the collection. A page that announces much, such as a whole list, is not showing messages there.
 */
export const TAKE_MESSAGES = `(() => {
  if (globalThis.__wfMessages) return globalThis.__wfMessages()
  let shown = new Set()
  let told = new Set()
  const passed = new Set()
  let timer
  function scan() {
    clearTimeout(timer)
    timer = undefined
    const areas = document.querySelectorAll('[role=alert], [role=status], [aria-live=polite], [aria-live=assertive]')
    const texts = [...areas].filter((area) => area.checkVisibility()).map((area) => area.innerText)
    const lines = texts.filter((text) => text.length <= 1000).flatMap((text) => text.split('\\n'))
    shown = new Set(lines.map((line) => line.trim()).filter((line) => /[\\p{L}\\p{N}]/u.test(line)))
    told = told.intersection(shown)
    for (const text of shown) if (!told.has(text)) passed.add(text)
  }
  function take() {
    scan()
    const gone = [...passed].filter((text) => !shown.has(text))
    passed.clear()
    told = shown
    return gone
  }
  function start() {
    scan()
    const observer = new MutationObserver(() => { timer ??= setTimeout(scan, 200) })
    const attributeFilter = ['class', 'style', 'hidden']
    observer.observe(document, { subtree: true, childList: true, characterData: true, attributeFilter })
  }
  Object.defineProperty(globalThis, '__wfMessages', { value: take })
  if (document.readyState === 'loading') addEventListener('DOMContentLoaded', start)
  else start()
  return take()
})()`

/** The end of a list of elements. The page may have returned anything. */
export function messageNote(taken: unknown) {
  const messages = (Array.isArray(taken) ? taken : []).filter((text) => typeof text === 'string').slice(-MOST_MESSAGES)
  const quoted = messages.map((text) => JSON.stringify(text.slice(0, MOST_LETTERS)))
  return messages.length > 0 ? `\n(그사이 나타났다 사라진 알림: ${quoted.join(', ')})` : ''
}

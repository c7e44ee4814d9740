const MOST_MESSAGES = 5
const MOST_LETTERS = 200
const NO_NOTICE = 'input, select, textarea, [role=menu], [role=listbox], [role=tooltip], [role=dialog]'

/**
 * Evaluated in a page: returns the messages that it has shown and taken away again since the last call. The first call
 * starts the collection. A page that announces much, such as a whole list, is not showing messages there. Many messages
 * have no role, and are short texts that appear in front of the page. What was there at the last look, such as a bar with
 * counts, is a part of the page. Menus, hints, and what covers a page that loads, are no messages either.
 */
export const TAKE_MESSAGES = `(() => {
  if (globalThis.__wfMessages) return globalThis.__wfMessages()
  let shown = new Set()
  let told = new Set()
  const passed = new Set()
  let inFront = new Set()
  let parts = new Set()
  let timer
  const withoutCount = (text) => text.replace(/\\d+(?=\\s*[/%]|초(?!과))|(?<=\\d:)\\d+/g, '')
  function isNotice(box) {
    if (getComputedStyle(box).position !== 'fixed' || !box.checkVisibility() || box.clientHeight >= innerHeight) return false
    if (box.matches(':is(${NO_NOTICE}), :has(${NO_NOTICE})')) return false
    const text = box.innerText.trim()
    // Many lines are a list to choose from, such as the days of a month, and would displace the messages.
    if (!text || text.length > ${MOST_LETTERS} || text.split(/\\n+/).length >= ${MOST_MESSAGES}) return false
    return box.querySelectorAll('a, button').length < 3
  }
  function scan() {
    clearTimeout(timer)
    timer = undefined
    const areas = document.querySelectorAll('[role=alert], [role=status], [aria-live=polite], [aria-live=assertive]')
    inFront = new Set([...document.querySelectorAll('body :not(table *, svg *)')].filter(isNotice))
    parts = parts.intersection(inFront)
    const boxes = [...areas, ...inFront.difference(parts)]
    const texts = boxes.filter((box) => box.checkVisibility()).map((box) => box.innerText)
    const lines = texts.filter((text) => text.length <= 1000).flatMap((text) => text.split('\\n'))
    const before = shown
    shown = new Set(lines.map((line) => line.trim()).filter((line) => /[\\p{L}\\p{N}]/u.test(line)))
    told = told.intersection(shown)
    // Of a progress or a clock, only the last count is a message. Other numbers tell orders apart.
    const counted = new Set([...shown].map(withoutCount))
    for (const text of before.difference(shown)) if (counted.has(withoutCount(text))) passed.delete(text)
    for (const text of shown) if (!told.has(text)) passed.add(text)
  }
  function take(stay) {
    scan()
    const gone = [...passed].filter((text) => !shown.has(text))
    if (stay) return gone
    passed.clear()
    told = shown
    parts = inFront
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

/** For a reviewer: the messages stay for the agent's next look. */
export const READ_MESSAGES = `globalThis.__wfMessages?.(true) ?? ${TAKE_MESSAGES}`

/** The end of a list of elements. The page may have returned anything. */
export function messageNote(taken: unknown) {
  const messages = (Array.isArray(taken) ? taken : []).filter((text) => typeof text === 'string').slice(-MOST_MESSAGES)
  const quoted = messages.map((text) => JSON.stringify(text.slice(0, MOST_LETTERS)))
  return messages.length > 0 ? `\n(그사이 나타났다 사라진 알림: ${quoted.join(', ')})` : ''
}

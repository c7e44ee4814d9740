import { DELETE, keyEvents, LINE_BREAK, NEW_PARAGRAPH, signEvents } from './keys.js'
import { TURN_SCRIPT } from './next-task.js'
import type { UsedField } from './page-fields.js'
import { asWhole, type Change, findChanges, isBefore, type Reading } from './text-changes.js'

/**
 * Whether an editor holds words or pictures, and more than plain paragraphs, such as a link, a mention or a bold word: typing over all
 * of it would remove that. Some editors keep styles in classes, and give the hint in an empty text a style. Those of code
 * colour plain text, and turn off what helps with writing.
 */
export const IS_FORMATTED = `const isFormatted = (element) => !element.matches('[autocapitalize=off]') &&
    (/[^\\s\\u200b\\u2060]/.test(element.innerText) || !!element.querySelector('img, video, iframe, table, hr')) &&
    !!element.querySelector(':not(p, div, br, span, [aria-hidden=true], .ProseMirror-separator), [style]:not([contenteditable=false], [style^=position]), [class*=ql-], ' +
      '.mention, span[contenteditable=false]:not([style])')`

const PARTS = `
  const isSeen = (text) => /[^\\s\\u200b\\u2060]/.test(text)
  const PICTURES = 'img[src], video, iframe, hr'
  const LINES = 'p, div, li, td, th, h1, h2, h3, h4, h5, h6'
  /** For a chosen picture, some editors hold a text outside the window, and as their only text a hint that can't be pressed. */
  const isAside = (element) => element.getBoundingClientRect().right < -999 ||
    (getComputedStyle(element).pointerEvents === 'none' && element.innerText?.trim() === this.innerText.trim())
  /** Texts, pictures and empty lines. In a picture or a mention, which is \`fixed\`, nothing can be typed. */
  const partsOf = (editor) => {
    const parts = []
    const nodes = editor.ownerDocument.createTreeWalker(editor, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT)
    while (nodes.nextNode()) {
      const node = nodes.currentNode
      const text = node.nodeType === 3 ? node.data : ''
      const element = text ? node.parentElement : node
      const isEmptyLine = () => node.matches(LINES) && node.isContentEditable && !isSeen(node.textContent) &&
        node.offsetHeight && !node.querySelector(LINES + ', ' + PICTURES)
      if (text ? !isSeen(text) : node.nodeType === 3 || !(node.matches(PICTURES) || isEmptyLine())) continue
      if (!element.checkVisibility({ visibilityProperty: true }) || isAside(element)) continue
      let fixed = node.matches?.(PICTURES) && node
      for (let box = element; !box.isContentEditable; box = box.parentElement) fixed = box
      parts.push({ node, element, fixed, text })
    }
    return parts
  }`

const READ = `async function () {
  ${PARTS}
  await ${TURN_SCRIPT}
  const numbers = new Map()
  const nameOf = (element) => {
    if (!numbers.has(element)) numbers.set(element, numbers.size)
    return element.localName + numbers.get(element)
  }
  const pathOf = (element) => (element === this ? [] : [...pathOf(element.parentElement), nameOf(element)])
  // A chat of the first two would take a typed paragraph for Enter, and send the message. Draft.js would lose one.
  const isPasted = this.matches('.ck, .ProseMirror, :has([data-contents])')
  const hint = [...this.querySelectorAll('*')].find((part) => isSeen(part.innerText ?? '') && isAside(part))?.innerText.trim() ?? ''
  return {
    shown: this.innerText.replace(hint, ''),
    hint,
    parts: partsOf(this).map(({ element, text }) => ({ text, path: pathOf(element) })),
    isPasted,
    endsLists: !isPasted && !this.querySelector('li [contenteditable=false], li[data-slate-node]'),
  }
}`

/**
 * Until they hear of it, editors use the selection before, and some put that back once they are entered. Some look only
 * every 100 ms.
 */
export const SELECT_TEXT = `const selectText = async (editor, from, to) => {
    const selection = editor.ownerDocument.getSelection()
    const read = () => {
      const text = editor.ownerDocument.createRange()
      text.setStart(editor, 0)
      text.setEnd(selection.anchorNode, selection.anchorOffset)
      return text.toString().length + ' ' + selection
    }
    for (let tries = 0; tries < 3; tries++) {
      selection.setBaseAndExtent(...from, ...to)
      const chosen = read()
      await new Promise((noticed) => { setTimeout(noticed, 150) })
      if (read() === chosen) return
    }
  }`

const SELECT_PLACE = `async function (from, to) {
  ${PARTS}
  ${SELECT_TEXT}
  this.focus({ preventScroll: true })
  const parts = partsOf(this)
  const placeOf = ({ part, at }) => {
    const { node, fixed } = parts[part]
    return fixed ? [fixed.parentNode, [...fixed.parentNode.childNodes].indexOf(fixed) + (at && 1)] : [node, at]
  }
  await selectText(this, placeOf(from), placeOf(to))
}`

/**
 * As a person pastes a text: in a list, as entries. Yields whether the page has taken it. Most editors make a paragraph of
 * each line only with markup, and some take a text without it later, when it would be there twice.
 */
export const PASTE = `function (text, hasMarkup, plain = text) {
  const paste = (html) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', plain.replaceAll('\\v', '\\n'))
    if (html) clipboardData.setData('text/html', html)
    return !this.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true, composed: true }))
  }
  const { anchorNode } = this.ownerDocument.getSelection()
  const ownBox = (names) => {
    const box = anchorNode?.parentElement?.closest(names)
    return this !== box && this.contains(box) && box.cloneNode()
  }
  const list = ownBox('ul, ol')
  const markup = list || document.createElement('div')
  for (const line of text.split('\\n')) {
    markup.append(document.createElement(list ? 'li' : 'p'))
    markup.lastChild.innerText = line.replaceAll('\\v', '\\n')
  }
  // The line below new ones is joined with the last of them.
  if (!list && text.endsWith('\\n')) markup.lastChild.replaceWith(ownBox('p, div') || document.createElement('p'))
  // As browsers copy it: some editors take mere paragraphs for plain text.
  return (hasMarkup && paste('<meta charset="utf-8">' + (list ? markup.outerHTML : markup.innerHTML))) || paste()
}`

const SHOWN = `async function () {
  await ${TURN_SCRIPT}
  return this.innerText
}`

const REFUSE = `function (message) { return { error: 'invalid_value', message } }`

type Editor = Pick<UsedField, 'call' | 'send'>

/**
 * Types as an input method does: without a key before it, a text couldn't be undone. Editors that make another sign or a
 * format of **…**, "…" or 2x4 expect its end by itself, and would otherwise lose letters. It is typed only if the rest was
 * taken: an editor that refuses a text as too long would take the end.
 */
export async function typeText({ call, send }: Editor, text: string) {
  const parts = /^(.*?)(\p{N}+|(?<=\.\.)\.|[^\p{L}\p{N}\s.!?]|)$/su.exec(text)!.slice(1).filter(Boolean)
  let shown = parts.length > 1 ? await call<string>(SHOWN) : ''
  for (const part of parts) {
    await send('Input.dispatchKeyEvent', { ...signEvents(part[0]!)[0], type: 'rawKeyDown' })
    await send('Input.insertText', { text: part })
    await send('Input.dispatchKeyEvent', { type: 'keyUp' })
    const before = shown
    shown = await call<string>(SHOWN)
    if (shown === before && shown.trim() && !shown.includes(part)) return
  }
}

/** Each line break begins a paragraph, or with `\v` only a line. */
export async function typeLines(editor: Editor, text: string) {
  for (const part of text.split(/([\n\v])/)) {
    const keys = { '\n': NEW_PARAGRAPH, '\v': LINE_BREAK }[part]
    for (const event of keys ?? []) await editor.send('Input.dispatchKeyEvent', event)
    if (keys) await editor.call(SHOWN)
    else if (part) await typeText(editor, part)
  }
}

async function makeChange(editor: Editor, { from, to, words, takesNext }: Change, isPasted: boolean) {
  await editor.call(SELECT_PLACE, from, to)
  if (isPasted && words.includes('\n')) await editor.call(PASTE, words, true, words.replaceAll('\n', '\n\n'))
  else if (words) await typeLines(editor, words)
  const keys = [...(words ? [] : keyEvents('Backspace')), ...(takesNext ? DELETE : [])]
  for (const event of keys) await editor.send('Input.dispatchKeyEvent', event)
}

/**
 * Types over what differs, so that all else stays, from the last place to the first. Yields a plain text that is better
 * written anew as a whole.
 */
export async function changeText(editor: Editor, text: string, isAdded: boolean, isFormatted: boolean) {
  const read = () => editor.call<Reading & { hint: string; isPasted: boolean }>(READ)
  let reading = await read()
  // Added words follow the last ones, or begin in an empty line behind those.
  const gap = text[0] === '\n' || reading.parts.at(-1)?.text !== '' ? '' : '\n'
  const wanted = (isAdded ? reading.shown.trimEnd() + gap : '') + text.replace(reading.hint, '')
  let { changes, refusal } = findChanges(reading, wanted)
  const whole = isFormatted ? undefined : asWhole(reading, wanted, !!refusal)
  if (whole !== undefined) return whole
  if (refusal) await editor.call(REFUSE, refusal)
  while (changes.length) {
    const made = changes.pop()!
    await makeChange(editor, made, reading.isPasted)
    const old = reading
    reading = await read()
    if (reading.shown === old.shown) {
      await editor.call(REFUSE, '편집기가 새 글을 받지 않았어요. 더 짧게 쓰거나 화면을 다시 읽어 보세요.')
    }
    // An editor may have joined the texts before the next place, or taken a hidden sign from one.
    const next = changes.at(-1)?.from ?? { part: 0, at: 0 }
    const [before, now] = [old, reading].map(({ parts }) =>
      parts.slice(0, next.part + 1).map(({ text }, part) => (part < next.part ? text : text.slice(0, next.at))),
    )
    if (`${before}` !== `${now}`) {
      changes = findChanges(reading, wanted).changes.filter(({ from }) => isBefore(from, made.from))
    }
  }
  return undefined
}

import { MAX_VALUE } from './ax-tree.js'
import { keyEvents, NEW_PARAGRAPH, signEvents } from './keys.js'
import type { UsedField } from './page-fields.js'

/**
 * Whether an editor holds words or pictures, and more than plain paragraphs, such as a link or a bold word: typing over all
 * of it would remove that. Some editors keep styles in classes, and give the hint in an empty text a style. Those of code
 * colour plain text, and turn off what helps with writing.
 */
export const IS_FORMATTED = `const isFormatted = (element) => !element.matches('[autocapitalize=off]') &&
    (/[^\\s\\u200b\\u2060]/.test(element.innerText) || !!element.querySelector('img, video, iframe, table, hr')) &&
    !!element.querySelector(':not(p, div, br, span, [aria-hidden=true]), [style]:not([contenteditable=false]), [class*=ql-]')`

const HELPERS = `
  const refuse = (message) => ({ error: 'invalid_value', message })
  const signsIn = (text) => Array.from(new Intl.Segmenter().segment(text), ({ segment }) => segment)
  const isSeen = (sign) => /[^\\s\\u200b\\u2060]/.test(sign)
  /**
   * The places before and behind each letter. For a chosen picture, some editors hold a text outside the window. In a
   * mention, nothing can be typed.
   */
  const readLetters = (editor) => {
    const letters = []
    const nodes = editor.ownerDocument.createTreeWalker(editor, NodeFilter.SHOW_TEXT)
    while (nodes.nextNode()) {
      const node = nodes.currentNode
      const { parentElement } = node
      if (!parentElement.checkVisibility({ visibilityProperty: true }) || parentElement.getBoundingClientRect().right < -999) continue
      let mention
      for (let box = parentElement; !box.isContentEditable; box = box.parentElement) mention = box
      const index = mention && [...mention.parentNode.childNodes].indexOf(mention)
      let at = 0
      for (const sign of signsIn(node.data)) {
        const from = [node, at]
        at += sign.length
        if (!isSeen(sign)) continue
        letters.push(mention ? { from: [mention.parentNode, index], to: [mention.parentNode, index + 1] } : { from, to: [node, at] })
      }
    }
    return letters
  }
  /** Until they hear of it, editors use the selection before. */
  const select = (from, to) => new Promise((noticed) => {
    from[0].ownerDocument.addEventListener('selectionchange', () => setTimeout(noticed), { once: true })
    setTimeout(noticed, 200)
    from[0].ownerDocument.getSelection().setBaseAndExtent(...from, ...to)
  })`

/** In place of a press, which may choose a picture: that would be replaced. Yields whether the editor holds any words. */
const ENTER_EDITOR = `async function (text, hadFocus) {
  ${HELPERS}
  if (!hadFocus) {
    this.focus({ preventScroll: true })
    // Some editors put back their own caret a moment later.
    await new Promise((entered) => { setTimeout(entered, 150) })
  }
  const last = readLetters(this).findLast(({ to }) => to[0] !== this)
  const paragraph = [...this.querySelectorAll('p')].at(-1)
  if (text && !last && !paragraph && this.querySelector('[contenteditable=false] *')) {
    return refuse('사진만 있고 글을 쓸 줄이 없어요. 사용자가 사진 아래에 빈 줄을 만들게 안내하세요.')
  }
  if (!hadFocus || !this.ownerDocument.getSelection().isCollapsed) {
    const place = last?.to ?? [paragraph ?? this, 0]
    await select(place, place)
  }
  return !!last
}`

const ONE_BY_ONE =
  '사진과 서식이 남도록 한 줄 안에서 한 곳씩 나눠 바꾸세요. 사진까지 모두 지우고 새로 쓸 때만 먼저 빈 글로 비우세요.'

/**
 * Selects the one stretch in which a text differs from the new one. Blank lines and the width of gaps don't count: the
 * browser reports them in another way than the editor holds them. Yields what to type there.
 */
const SELECT_CHANGE = `async function (text) {
  ${HELPERS}
  const full = this.innerText
  // Copied from a look, which shows only the beginning of a long text.
  if (/…$/.test(text) && !/…\\s*$/.test(full) && full.length > ${MAX_VALUE}) {
    return refuse('“…” 뒤의 글이 빠졌어요. 칸을 눌러 글을 전부 읽은 뒤 다시 쓰세요. 모두 새로 쓸 때만 먼저 빈 글로 비우세요.')
  }

  const [before, after] = [full, text].map((text) =>
    signsIn(text.replace(/[\\u200b\\u2060\\ufeff]/g, '').replace(/\\s*\\n\\s*/g, '\\n').replace(/[^\\S\\n]+/g, ' ').trim()))
  const most = Math.min(before.length, after.length)
  let same = 0
  while (same < most && before.at(-1 - same) === after.at(-1 - same)) same++
  let start = 0
  while (start < most - same && before[start] === after[start]) start++
  let end = before.length - same
  const added = after.length - before.length
  // A new line begins with its break, also where it ends as the line before it does.
  if (start === end && after.slice(start, start + added).includes('\\n')) {
    let at = start
    while (after[at] !== '\\n' && before[at] === after[at]) at++
    if (after[at] === '\\n') start = end = at
  }
  let words = after.slice(start, end + added).join('')
  if (start === end && !words) {
    return text.trim() === full.trim() ? undefined : refuse('지금 글과 같아요. 빈 줄이나 빈칸의 수는 바꿀 수 없어요.')
  }

  // A line goes with the break before it. Of the first line, an empty one stays.
  const line = words ? -1 : before.slice(start, end).indexOf('\\n')
  if (line > 0 && before.slice(start, start + line).join('') === before.slice(end, end + line).join('')) {
    start += line
    end += line
  } else if (line > 0 && start + line === end - 1) end--
  if (before.slice(line < 0 ? start : start + 1, end).includes('\\n')) return refuse('바뀐 곳이 여러 줄이에요. ${ONE_BY_ONE}')

  const letters = readLetters(this)
  if (before.filter(isSeen).length !== letters.length) {
    return refuse('화면에 보이지 않는 글이 섞여 있어 바꿀 수 없어요. 사용자가 직접 바꾸게 안내하세요.')
  }
  const rest = letters.values()
  const places = before.map((sign) => (isSeen(sign) ? rest.next().value : undefined))
  let from = (start < end && places[start]?.from) || (places[start - 1]?.to ?? places[start].from)
  // Behind a bold word or a link, a new one isn't part of that.
  if (start === end && words[0] === ' ' && before[start] === ' ' && from[1] === from[0].length) {
    from = places[start + 1].from
    words = words.slice(1) + ' '
  }
  // As a person does, above a signature.
  if (!end && words.endsWith('\\n') && /^\\s*\\n/.test(full)) {
    from = [this, 0]
    words = words.slice(0, -1)
  }
  // Behind a picture's card, which lies in the editor itself, there is no place for the caret.
  const boxOf = ([node]) => {
    const box = node === this ? this : (node.closest ? node : node.parentElement).closest('li, table')
    return this.contains(box) ? box : null
  }
  const pictures = 'img, video, iframe, hr'
  const isAboveLast = start === before.length && [...this.querySelectorAll(pictures)].some((picture) => from[0].compareDocumentPosition(picture) & 4)
  const box = words[0] === '\\n' && (boxOf(from) ?? (isAboveLast && this))
  const isApart = /\\n\\s*\\n\\s*$/.test(text.slice(0, text.lastIndexOf(words.trim())))
  if (box && (isApart || box.localName !== 'li')) {
    const next = places[start + 1]?.from
    const last = this.lastElementChild
    if (next && !boxOf(next)) {
      from = next
      words = words.slice(1) + '\\n'
    } else if (start === before.length && last && !last.innerText.trim() && !last.querySelector(pictures) && last.isContentEditable) {
      from = [last, 0]
      words = words.slice(1)
    } else if (box.localName !== 'li') {
      return refuse('표나 사진 바로 뒤에는 줄을 더할 수 없어요. 사용자가 그 아래에 빈 줄을 만들게 안내하세요.')
    } else words = '\\n' + words // In an empty entry, a line break ends the list.
  }
  const to = start < end ? (places[end - 1]?.to ?? places[end].from) : from

  const range = this.ownerDocument.createRange()
  range.setStart(...from)
  range.setEnd(...to)
  const isLost = (part) => (words && part.textContent) ||
    !part.matches('a, b, strong, i, em, u, s, del, sub, sup, mark, code, font, span, br, p, div, li, ul, ol, h1, h2, h3, h4, h5, h6')
  if ([...range.cloneContents().querySelectorAll('*')].some(isLost)) {
    return refuse('바뀐 곳에 사진이나 서식이 섞여 있어요. ${ONE_BY_ONE}')
  }
  const link = words && from[0].parentElement.closest('a')
  const linked = letters.filter(({ from: [node] }) => link && link.contains(node))
  if ([linked[0]?.from, words[0] !== '\\n' && linked.at(-1)?.to].some((edge) => edge === from || edge === to)) {
    return refuse('링크의 처음이나 끝에는 쓸 수 없어요. 링크 가운데 글자만 바꾸거나, 링크의 글을 지우고 새로 쓰세요.')
  }
  await select(from, to)
  return words
}`

type Editor = Pick<UsedField, 'call' | 'send'>

/** Draft.js would lose the paragraph. */
const CHECK_NEW_LINE = `function () {
  const message = '이 편집기에는 줄을 더할 수 없어요. 먼저 빈 글로 비우고, 남길 글까지 모두 다시 쓰세요.'
  return this.querySelector('[data-contents]') ? { error: 'invalid_value', message } : null
}`

/** Types as an input method does: without a key before it, a text couldn't be undone. */
export async function typeLines({ call, send }: Editor, text: string) {
  if (text.includes('\n')) await call(CHECK_NEW_LINE)
  for (const [index, line] of text.split('\n').entries()) {
    if (index) for (const event of NEW_PARAGRAPH) await send('Input.dispatchKeyEvent', event)
    if (!line) continue
    await send('Input.dispatchKeyEvent', { ...signEvents(line[0]!)[0], type: 'rawKeyDown' })
    await send('Input.insertText', { text: line })
    await send('Input.dispatchKeyEvent', { type: 'keyUp' })
  }
}

/** Yields whether the editor holds any words. */
export const enterEditor = ({ call }: Editor, text: string, hadFocus: boolean) =>
  call<boolean>(ENTER_EDITOR, text, hadFocus)

/** Types over the words that differ, so that all else stays. */
export async function changeWords(editor: Editor, text: string) {
  const words = await editor.call<string | undefined>(SELECT_CHANGE, text)
  if (words) await typeLines(editor, words)
  else if (words === '') for (const event of keyEvents('Backspace')) await editor.send('Input.dispatchKeyEvent', event)
}

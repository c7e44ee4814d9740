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
  /** For a chosen picture, some editors hold a text outside the window. */
  const isAway = (element) => element.getBoundingClientRect().right < -999
  /** The places before and behind each letter. In a mention, nothing can be typed. */
  const readLetters = (editor) => {
    const letters = []
    const nodes = editor.ownerDocument.createTreeWalker(editor, NodeFilter.SHOW_TEXT)
    while (nodes.nextNode()) {
      const node = nodes.currentNode
      const { parentElement } = node
      if (!parentElement.checkVisibility({ visibilityProperty: true }) || isAway(parentElement)) continue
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
  /** Until they hear of it, editors use the selection before. Some look only every 100 ms. */
  const select = (from, to) => {
    from[0].ownerDocument.getSelection().setBaseAndExtent(...from, ...to)
    return new Promise((noticed) => { setTimeout(noticed, 150) })
  }`

/**
 * In place of a press, which may choose a picture: that would be replaced. Yields the text without what the editor says of
 * a chosen one, or nothing if it holds no words.
 */
const ENTER_EDITOR = `async function (text, hadFocus) {
  ${HELPERS}
  const hint = [...this.children].find(isAway)?.innerText.trim()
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
  return last && text.replace(hint ?? '', '')
}`

const ONE_BY_ONE =
  '사진과 서식이 남도록 한 줄 안에서 한 곳씩 나눠 바꾸세요. 사진까지 모두 지우고 새로 쓸 때만 먼저 빈 글로 비우세요.'

/**
 * Selects the words of a line that differ from the new text, one line that is missing there, or the place of new ones.
 * Blank lines and the width of gaps don't count: the browser reports them in another way than the editor holds them.
 * Yields what to type there, one part after the other.
 */
const SELECT_CHANGE = `async function (text) {
  ${HELPERS}
  const full = this.innerText
  // Copied from a look, which shows only the beginning of a long text.
  if (/…$/.test(text) && !/…\\s*$/.test(full) && full.length > ${MAX_VALUE}) {
    return refuse('“…” 뒤의 글이 빠졌어요. 칸을 눌러 글을 전부 읽은 뒤 다시 쓰세요. 모두 새로 쓸 때만 먼저 빈 글로 비우세요.')
  }

  const compare = (before, after) => {
    const most = Math.min(before.length, after.length)
    let same = 0
    while (same < most && before.at(-1 - same) === after.at(-1 - same)) same++
    let start = 0
    while (start < most - same && before[start] === after[start]) start++
    return [start, before.length - same, after.slice(start, after.length - same)]
  }
  const gaps = /\\s*\\n\\s*/g
  const [before, after] = [full, text].map((text) => text.replace(/[\\u200b\\u2060\\ufeff]/g, '').replace(/[^\\S\\n]+/g, ' ').trim())
  const lines = before.split(gaps)
  const [start, end, added] = compare(lines, after.split(gaps))
  if (start === end && !added.length) {
    return text.trim() === full.trim() ? undefined : refuse('지금 글과 같아요. 빈 줄이나 빈칸의 수는 바꿀 수 없어요.')
  }
  if (end - start > 1 || (start < end && added.length > 1)) return refuse('바뀐 곳이 여러 줄이에요. ${ONE_BY_ONE}')

  const letters = readLetters(this)
  if (signsIn(before).filter(isSeen).length !== letters.length) {
    return refuse('화면에 보이지 않는 글이 섞여 있어 바꿀 수 없어요. 사용자가 직접 바꾸게 안내하세요.')
  }
  const rest = letters.values()
  const places = lines.map((line) => signsIn(line).map((sign) => (isSeen(sign) ? rest.next().value : undefined)))
  const range = this.ownerDocument.createRange()
  const above = places[start - 1]?.at(-1).to
  const line = places[start]
  let from = above ?? line[0].from
  let to = line?.at(-1).to
  let words = added.join('\\n')
  if (start === end) {
    const next = line?.[0].from
    range.setStart(...(above ?? [this, 0]))
    range.setEnd(...(next ?? [this, this.childNodes.length]))
    const pictures = 'img[src], video, iframe, hr, table'
    const lastPicture = !next && [...this.querySelectorAll(pictures)].findLast((picture) => range.intersectsNode(picture))
    if (lastPicture) range.setStartAfter(lastPicture)
    const empty = [...this.children].find((part) => range.isPointInRange(part, 0) && part.matches('p, div') &&
      part.isContentEditable && !isSeen(part.innerText) && !part.querySelector(pictures))
    const isIn = (boxes, [node]) => [...this.querySelectorAll(boxes)].some((box) => box.contains(node))
    const isApart = /\\n\\s*\\n/.test(after.match(gaps)?.[start - 1])
    // Behind a picture's card, which lies in the editor itself, there is no place for the caret.
    const isOpen = (place) => place && place[0] !== this && !isIn(isApart ? 'li, table' : 'table', place)
    if (isOpen(above) && !lastPicture) words = '\\n' + words
    else if (empty) from = [empty, 0]
    else if (isOpen(next) && text.split('\\t').length <= full.split('\\t').length) {
      from = next
      words += '\\n'
    } else if (above && !lastPicture && isIn('li:not(:has([contenteditable=false]))', above)) {
      words = '\\n\\n' + words // In an empty entry, a line break ends the list.
    } else return refuse('목록, 표, 사진 곁에는 줄을 더할 수 없어요. 사용자가 그 위나 아래에 빈 줄을 만들게 안내하세요.')
    to = from
  } else if (added.length) {
    const signs = signsIn(lines[start])
    const [first, last, typed] = compare(signs, signsIn(words))
    words = typed.join('')
    from = (first < last && line[first]?.from) || (line[first - 1]?.to ?? line[first].from)
    // Behind a bold word or a link, a new one isn't part of that.
    if (first === last && words[0] === ' ' && signs[first] === ' ' && from[1] === from[0].length) {
      from = line[first + 1].from
      words = words.slice(1) + ' '
    }
    to = first < last ? (line[last - 1]?.to ?? line[last].from) : from
  }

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
    return refuse('링크의 처음이나 끝에는 쓸 수 없어요. 먼저 새 글자를 링크 가운데에 넣고, 그다음 옛 글자를 지우세요.')
  }
  await select(from, to)
  // With a space in it, a whole text would land beside the bold word whose beginning it replaces.
  const first = from === to ? words : words.slice(0, signsIn(words)[0]?.length)
  return [first, words.slice(first.length)]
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

export const enterEditor = ({ call }: Editor, text: string, hadFocus: boolean) =>
  call<string | undefined>(ENTER_EDITOR, text, hadFocus)

/** Types over the words that differ, so that all else stays. */
export async function changeWords(editor: Editor, text: string) {
  const parts = await editor.call<string[] | undefined>(SELECT_CHANGE, text)
  for (const part of parts ?? []) if (part) await typeLines(editor, part)
  if (parts?.[0] === '') for (const event of keyEvents('Backspace')) await editor.send('Input.dispatchKeyEvent', event)
}

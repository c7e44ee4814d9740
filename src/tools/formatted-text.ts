import { DELETE, keyEvents, LINE_BREAK, NEW_PARAGRAPH, signEvents } from './keys.js'
import type { UsedField } from './page-fields.js'
import type { SendInput } from './page-input.js'

/**
 * Whether an editor holds words or pictures, and more than plain paragraphs, such as a link or a bold word: typing over all
 * of it would remove that. Some editors keep styles in classes, and give the hint in an empty text a style. Those of code
 * colour plain text, and turn off what helps with writing.
 */
export const IS_FORMATTED = `const isFormatted = (element) => !element.matches('[autocapitalize=off]') &&
    (/[^\\s\\u200b\\u2060]/.test(element.innerText) || !!element.querySelector('img, video, iframe, table, hr')) &&
    !!element.querySelector(':not(p, div, br, span, [aria-hidden=true], .ProseMirror-separator), [style]:not([contenteditable=false]), [class*=ql-]')`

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
 * a chosen one, or nothing if the editor holds no words. Lines that are added come with those above.
 */
const ENTER_EDITOR = `async function (text, hadFocus, isAdded) {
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
  return last && (isAdded ? this.innerText.trimEnd() : '') + text.replace(hint ?? '', '')
}`

const ONE_BY_ONE =
  '사진과 서식이 남도록 한 줄 안에서 한 곳씩 나눠 바꾸세요. 사진까지 모두 지우고 새로 쓸 때만 먼저 빈 글로 비우세요.'

/** Draft.js would lose the paragraph. */
const NO_NEW_LINE = '이 편집기에는 줄을 더할 수 없어요. 먼저 빈 글로 비우고, 남길 글까지 모두 다시 쓰세요.'

/**
 * `findSteps` yields the fewest steps from some lines to others: each changes a line, removes one, or adds some before it. A
 * line is changed rather than replaced, the more so the more of it stays.
 */
const FIND_STEPS = `
  /** How much of two lines is the same at their ends, from 0 to 1. */
  const alike = (one, other) => {
    const most = Math.min(one.length, other.length)
    let start = 0
    while (start < most && one[start] === other[start]) start++
    let end = 0
    while (end < most - start && one.at(-1 - end) === other.at(-1 - end)) end++
    return (start + end) / Math.max(one.length, other.length)
  }
  const findSteps = (lines, wanted) => {
    const left = [...lines, ''].map((_, i) => [...wanted, ''].map((_, j) => lines.length - i + wanted.length - j))
    for (let i = lines.length; i--; ) {
      for (let j = wanted.length; j--; ) {
        const change = lines[i] === wanted[j] ? 0 : 1.9 - alike(lines[i], wanted[j])
        left[i][j] = Math.min(left[i + 1][j + 1] + change, left[i + 1][j] + 1, left[i][j + 1] + 1)
      }
    }
    const steps = []
    for (let i = 0, j = 0; i < lines.length || j < wanted.length; ) {
      const added = wanted.slice(j, j + 1)
      if (lines[i] === wanted[j]) {
        i++
        j++
      } else if (j < wanted.length && left[i][j] === left[i][j + 1] + 1) {
        const last = steps.at(-1)
        if (last?.at === i) last.added.push(...added)
        else steps.push({ at: i, added, first: j })
        j++
      } else if (i < lines.length && left[i][j] === left[i + 1][j] + 1) {
        steps.push({ at: i++, isOld: true, added: [], first: j })
      } else steps.push({ at: i++, isOld: true, added, first: j++ })
    }
    return steps
  }
  /** The words that change in a line, for each place. */
  const changesIn = (line, wanted) => {
    const words = line.split(' ')
    const places = []
    for (const { at, isOld, added } of findSteps(words, wanted.split(' '))) {
      const isAlone = isOld && added.length && alike(words[at], added[0]) > 0.5
      const last = places.at(-1)
      if (last?.end !== at || last.isAlone || isAlone) places.push({ start: at, texts: [], isAlone })
      const place = places.at(-1)
      place.end = isOld ? at + 1 : at
      place.texts.push(...added)
    }
    return places
  }`

/**
 * Selects a place in which the new text differs: words of a line, a line that is missing there, or where new ones belong.
 * Blank lines and the width of gaps don't count: the browser reports them in another way than the editor holds them.
 * Yields what to type there, one part after the other, and the steps that are left, or nothing if a plain text has to be
 * written anew.
 */
const SELECT_CHANGE = `async function (text, isFormatted, steps) {
  ${HELPERS}
  ${FIND_STEPS}
  const full = this.innerText
  const gaps = /\\s*\\n\\s*/g
  const [before, after] = [full, text].map((text) => text.replace(/[\\u200b\\u2060\\ufeff]/g, '').replace(/[^\\S\\n]+/g, ' ').trim())
  const lines = before.split(gaps)
  const found = steps ?? findSteps(lines, after.split(gaps))
  if (!found.length) {
    if (text.trim() === full.trim()) return { steps: [], parts: [] }
    return isFormatted ? refuse('지금 글과 같아요. 빈 줄이나 빈칸의 수는 바꿀 수 없어요.') : undefined
  }
  const letters = readLetters(this)
  const giveUp = (fault) => (isFormatted ? fault : undefined)
  if (signsIn(before).filter(isSeen).length !== letters.length) {
    return giveUp(refuse('화면에 보이지 않는 글이 섞여 있어 바꿀 수 없어요. 사용자가 직접 바꾸게 안내하세요.'))
  }
  const rest = letters.values()
  const places = lines.map((line) => signsIn(line).map((sign) => (isSeen(sign) ? rest.next().value : undefined)))

  const selection = this.ownerDocument.getSelection()
  const range = this.ownerDocument.createRange()
  const partsBetween = (from, to) => {
    range.setStart(...from)
    range.setEnd(...to)
    return [...range.cloneContents().querySelectorAll('*')]
  }
  const isText = (part) =>
    part.matches('a, b, strong, i, em, u, s, del, sub, sup, mark, code, font, span, br, p, div, li, ul, ol, h1, h2, h3, h4, h5, h6')
  const locate = ({ at, isOld, added, first, place }) => {
    // The editor may have made other signs of what was typed behind it.
    if (place) added = [lines[at].split(' ').toSpliced(place.start, place.end - place.start, ...place.texts).join(' ')]
    const above = places[at - 1]?.at(-1).to
    const line = places[at]
    let from = line?.[0].from
    let to = line?.at(-1).to
    let words = added.join('\\n')
    let next = places[at + 1]?.[0].from
    if (!isOld) {
      next = from
      range.setStart(...(above ?? [this, 0]))
      range.setEnd(...(next ?? [this, this.childNodes.length]))
      const pictures = 'img[src], video, iframe, hr, table'
      const lastPicture = !next && [...this.querySelectorAll(pictures)].findLast((picture) => range.intersectsNode(picture))
      if (lastPicture) range.setStartAfter(lastPicture)
      const empty = [...this.children].filter((part) => range.isPointInRange(part, 0) && part.matches('p, div') &&
        part.isContentEditable && !isSeen(part.innerText) && !part.querySelector(pictures))
      const isIn = (boxes, [node]) => [...this.querySelectorAll(boxes)].some((box) => box.contains(node))
      const [upper, lower] = [first - 1, first + added.length - 1].map((gap) => after.match(gaps)?.[gap]?.split('\\n').length)
      const isSameBox = (boxes) => above && next && !!above[0].parentElement.closest(boxes) &&
        above[0].parentElement.closest(boxes) === next[0].parentElement.closest(boxes)
      const isApart = upper > (above && isIn('li > p', above) ? 3 : 2) && !isSameBox('ul, ol')
      // Behind a picture's card, which lies in the editor itself, there is no place for the caret.
      const isOpen = (place) => place && place[0] !== this && !isIn(isApart ? 'li, table' : 'table', place)
      if (empty.length && upper > lower) {
        from = [empty.at(-1), 0]
        words = '\\n' + words
      } else if (isOpen(above) && !lastPicture) {
        from = above
        words = '\\n' + words
        if (isSameBox('p') && upper + lower < 5) words = words.replaceAll('\\n', '\\v')
      } else if (empty.length) from = [empty[0], 0]
      else if (isOpen(next) && text.split('\\t').length <= full.split('\\t').length) words += '\\n'
      else if (above && !lastPicture && isIn('li:not(:has([contenteditable=false]))', above)) {
        from = above
        words = '\\n\\n' + words // In an empty entry, a line break ends the list.
      } else return refuse('목록, 표, 사진 곁에는 줄을 더할 수 없어요. ' +
        '사진을 누르고 Enter를 눌러 빈 줄을 만든 뒤 다시 쓰세요. 안 되면 사용자에게 빈 줄을 부탁하세요.')
      to = from
    } else if (added.length) {
      const signs = signsIn(lines[at])
      const typed = signsIn(words)
      const most = Math.min(signs.length, typed.length)
      let same = 0
      while (same < most && signs.at(-1 - same) === typed.at(-1 - same)) same++
      let start = 0
      while (start < most - same && signs[start] === typed[start]) start++
      const end = signs.length - same
      words = typed.slice(start, typed.length - same).join('')
      from = (start < end && line[start]?.from) || (line[start - 1]?.to ?? line[start].from)
      // Behind a bold word or a link, a new one isn't part of that.
      if (start === end && words[0] === ' ' && signs[start] === ' ' && from[1] === from[0].length) {
        from = line[start + 1].from
        words = words.slice(1) + ' '
      }
      to = start < end ? (line[end - 1]?.to ?? line[end].from) : from
    } else if (above && partsBetween(above, from).every(isText)) {
      // With the line break before it.
      selection.collapse(...from)
      selection.modify('move', 'backward', 'character')
      from = [selection.anchorNode, selection.anchorOffset]
    }

    // CKEditor tells its page of a new paragraph, and a chat then sends the message. A plain text can be pasted anew.
    if (!isFormatted && words.includes('\\n') && this.matches('.ck')) return refuse('')
    if (words.includes('\\n') && this.querySelector('[data-contents]')) return refuse('${NO_NEW_LINE}')
    const parts = partsBetween(from, to)
    // Typed anew elsewhere, it would lose its links and bold words.
    const taken = words ? '' : range.toString().replace(/\\s+/g, ' ').trim()
    const isMoved = taken && after.includes(taken) && after.split(taken).length >= before.split(taken).length &&
      ![...parts, to[0].parentElement].every((part) => part.matches('p, div, li, span, br'))
    if (isMoved || parts.some((part) => !isText(part) || (words && part.textContent))) {
      return refuse('바뀐 곳에 사진이나 서식이 섞여 있어요. ${ONE_BY_ONE}')
    }
    const link = words && from[0].parentElement.closest('a')
    const linked = letters.filter(({ from: [node] }) => link && link.contains(node))
    if ([linked[0]?.from, !/^[\\n\\v]/.test(words) && linked.at(-1)?.to].some((edge) => edge === from || edge === to)) {
      return refuse('링크의 처음이나 끝에는 쓸 수 없어요. 먼저 새 글자를 링크 가운데에 넣고, 그다음 옛 글자를 지우세요.')
    }
    // What is below may take its format.
    const isFirstLine = isOld && !added.length && !above && next && partsBetween(to, next).every((part) => part.matches('p, div, span, br'))
    return { from, to, words, isFirstLine }
  }

  if (!steps) {
    // Formats between two places of a line stay.
    steps = found.flatMap((step) => isFormatted && step.isOld && step.added.length && locate(step).error
      ? changesIn(lines[step.at], step.added[0]).map((place) => ({ ...step, place })) : step)
    const gone = found.filter(({ at, isOld, added }) => isOld && alike(lines[at], added[0] ?? '') < 0.25).length
    // Each place takes a quarter of a second.
    if ((gone > 1 && gone > lines.length / 2) || steps.length > 40) return giveUp(refuse('바뀐 곳이 여러 줄이에요. ${ONE_BY_ONE}'))
    const fault = steps.map(locate).find(({ error }) => error)
    if (fault) return giveUp(fault)
  }

  const last = locate(steps.at(-1))
  if (last.error) return giveUp(last)
  const { from, to, words, isFirstLine } = last
  await select(from, to)
  // With a space in it, a whole text would land beside the bold word whose beginning it replaces.
  const first = from === to ? words : words.slice(0, signsIn(words)[0]?.length)
  return { steps: steps.slice(0, -1), parts: [first, words.slice(first.length)], isFirstLine }
}`

type Editor = Pick<UsedField, 'call' | 'send'>

const CHECK_NEW_LINE = `function () {
  return this.querySelector('[data-contents]') ? { error: 'invalid_value', message: '${NO_NEW_LINE}' } : null
}`

/**
 * Types as an input method does: without a key before it, a text couldn't be undone. Editors that make another sign or a
 * format of **…**, "…" or 2x4 expect its end by itself, and would otherwise lose letters. The end of a sentence
 * stays with it: an editor that refuses a text as too long would take only that.
 */
async function typeText(send: SendInput, text: string) {
  const [, start, end] = /^(.*?)(\p{N}+|(?<=\.\.)\.|[^\p{L}\p{N}\s.!?]|)$/su.exec(text)!
  await send('Input.dispatchKeyEvent', { ...signEvents(text[0]!)[0], type: 'rawKeyDown' })
  for (const part of [start, end]) if (part) await send('Input.insertText', { text: part })
  await send('Input.dispatchKeyEvent', { type: 'keyUp' })
}

/** Each line break begins a paragraph, or with `\v` only a line. */
export async function typeLines({ call, send }: Editor, text: string) {
  if (text.includes('\n')) await call(CHECK_NEW_LINE)
  for (const part of text.split(/([\n\v])/)) {
    const keys = { '\n': NEW_PARAGRAPH, '\v': LINE_BREAK }[part]
    for (const event of keys ?? []) await send('Input.dispatchKeyEvent', event)
    if (part && !keys) await typeText(send, part)
  }
}

export const enterEditor = ({ call }: Editor, text: string, hadFocus: boolean, isAdded: boolean) =>
  call<string | undefined>(ENTER_EDITOR, text, hadFocus, isAdded)

interface Change {
  /** Those that are left. */
  steps: unknown[]
  parts: string[]
  isFirstLine?: boolean
}

/**
 * Types over what differs, so that all else stays. The last place comes first: those before it don't move. Yields whether
 * the text is changed now. A plain one may have to be written anew.
 */
export async function changeWords({ call, send }: Editor, text: string, isFormatted: boolean) {
  let steps: unknown[] | null = null
  do {
    const change: Change | undefined = await call(SELECT_CHANGE, text, isFormatted, steps)
    if (!change) return false
    const { parts, isFirstLine } = change
    for (const part of parts) if (part) await typeLines({ call, send }, part)
    const keys = parts[0] === '' ? [...keyEvents('Backspace'), ...(isFirstLine ? DELETE : [])] : []
    for (const event of keys) await send('Input.dispatchKeyEvent', event)
    steps = change.steps
  } while (steps.length)
  return true
}

/** A look shows only the beginning of a long text, unless its field has the focus. Written back, it would cost the rest. */
export const CHECK_REST = `function (text) {
  const [full, copy] = [this.value ?? this.innerText, text].map((text) => text.replace(/\\s/g, ''))
  const end = copy.slice(-21, -1)
  if (end.length < 20 || !full.includes(end) || full.includes(end + '…')) return
  this.focus({ preventScroll: true })
  const message = '“…” 뒤의 글이 빠졌어요. 화면을 다시 읽으면 글이 전부 나와요. 그 글을 고쳐 쓰세요. 모두 새로 쓸 때만 먼저 빈 글로 비우세요.'
  return { error: 'invalid_value', message }
}`

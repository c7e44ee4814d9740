/**
 * Finds what to type in an editor, and where, so that its text becomes the wanted one, while pictures, links, bold words and
 * lists stay. It knows no page: `formatted-text.ts` reads the editor and types.
 */

/** A text, a picture or an empty line, with the elements around it from the outside in, such as `ul2`, `li3` and `a4`. */
export interface Part {
  text: string
  path: string[]
}

export interface Reading {
  /** As a look shows it. */
  shown: string
  parts: Part[]
  /** In an empty entry, a typed line break ends the list. */
  endsLists: boolean
}

export interface Place {
  part: number
  at: number
}

export interface Change {
  from: Place
  to: Place
  /** A line break begins a paragraph, or as `\v` only a line. */
  words: string
  /** An empty line is left, which goes with the break behind it. */
  leavesLine?: boolean
}

interface Line {
  text: string
  /** Where each of its letters is. */
  letters: (Place | undefined)[]
}

const ONE_BY_ONE =
  '사진과 서식이 남도록 한 줄 안에서 한 곳씩 나눠 바꾸세요. 사진까지 모두 지우고 새로 쓸 때만 먼저 빈 글로 비우세요.'
const MANY_LINES = `바뀐 곳이 여러 줄이에요. ${ONE_BY_ONE}`
const MIXED = `바뀐 곳에 사진이나 서식이 섞여 있어요. ${ONE_BY_ONE}`
const SAME = '지금 글과 같아요. 빈 줄이나 빈칸의 수는 바꿀 수 없어요.'
const HIDDEN = '화면에 보이지 않는 글이 섞여 있어 바꿀 수 없어요. 사용자가 직접 바꾸게 안내하세요.'
const CELLS = '표의 줄이나 칸은 더하거나 뺄 수 없어요. 칸 사이의 탭은 그대로 두고 칸 안의 글만 바꾸세요.'
const NO_PLACE =
  '인용, 목록, 표, 사진 곁이라 새 줄을 쓸 자리가 없어요. 사용자에게 그 자리에 빈 줄을 만들어 달라고 부탁한 뒤 다시 쓰세요.'

/** Each takes a quarter of a second. */
const MOST_CHANGES = 40

const isSeen = (sign: string) => /[^\s\u200b\u2060]/.test(sign)
const signsIn = (text: string) => Array.from(new Intl.Segmenter().segment(text), ({ segment }) => segment)
const behind = ({ part, at }: Place) => ({ part, at: at + 1 })

const isPicture = ({ path }: Part) => /^(img|video|iframe|hr)\d/.test(path.at(-1) ?? '')
const isFormat = (name: string) => /^(a|b|strong|i|em|u|s|del|mark|code|sub|sup)\d/.test(name)
const blockOf = ({ path }: Part) => path.findLast((name) => !isFormat(name) && !/^(span|font)\d/.test(name))
const kindOf = (part: Part) => blockOf(part)?.replace(/\d+$/, '')
const boxesOf = (part?: Part) => part?.path.filter((name) => /^(blockquote|[uo]l|li|table|t[dh])\d/.test(name)) ?? []
const isInCell = (part?: Part) => boxesOf(part).some((name) => name.startsWith('t'))

/** How many signs two texts share at their beginning, and behind that at their end. */
function sharedEnds(one: ArrayLike<string>, other: ArrayLike<string>) {
  const most = Math.min(one.length, other.length)
  let start = 0
  while (start < most && one[start] === other[start]) start++
  let end = 0
  while (end < most - start && one[one.length - 1 - end] === other[other.length - 1 - end]) end++
  return { start, end }
}

/** How much of two texts is the same at their ends, from 0 to 1. */
function likeness(one: string, other: string) {
  const { start, end } = sharedEnds(one, other)
  return (start + end) / Math.max(one.length, other.length)
}

/**
 * Pairs two lists in the fewest steps: what stays or changes, and what only one of them has. A text is changed rather than
 * replaced, the more so the more of it stays.
 */
function pair(old: string[], wanted: string[]) {
  const left = [...old, ''].map((_, i) => [...wanted, ''].map((_, j) => old.length - i + wanted.length - j))
  for (let i = old.length; i--; ) {
    for (let j = wanted.length; j--; ) {
      const change = old[i] === wanted[j] ? 0 : 1.9 - likeness(old[i]!, wanted[j]!)
      left[i]![j] = Math.min(left[i + 1]![j + 1]! + change, left[i + 1]![j]! + 1, left[i]![j + 1]! + 1)
    }
  }
  const pairs: { old?: number; wanted?: number }[] = []
  for (let i = 0, j = 0; i < old.length || j < wanted.length; ) {
    const [hasOld, hasWanted] = [i < old.length, j < wanted.length]
    if (hasOld && old[i] === wanted[j]) pairs.push({ old: i++, wanted: j++ })
    else if (hasWanted && left[i]![j] === left[i]![j + 1]! + 1) pairs.push({ wanted: j++ })
    else if (hasOld && left[i]![j] === left[i + 1]![j]! + 1) pairs.push({ old: i++ })
    else pairs.push({ old: i++, wanted: j++ })
  }
  return pairs
}

/** The places in which the words of a line differ. A format between two of them stays. */
function changesIn({ text, letters }: Line, wanted: string, parts: Part[]): Change[] {
  const [words, wishes] = [text.split(' '), wanted.split(' ')]
  const starts = [0]
  for (const word of words) starts.push(starts.at(-1)! + word.length + 1)
  const places: { start: number; end: number; fresh: string[] }[] = []
  let next = 0
  let place: (typeof places)[number] | undefined
  for (const { old, wanted: wish } of pair(words, wishes)) {
    const start = next
    if (old !== undefined) next = old + 1
    const isSame = words[old!] === wishes[wish!]
    const hasOld = place && place.end > place.start
    const isOtherPart =
      hasOld && letters[starts[old!]!]?.part !== letters[starts[old!]! - 2]?.part && wish !== undefined
    if (isSame || isOtherPart) place = undefined
    if (isSame) continue
    if (!place) {
      place = { start, end: start, fresh: [] }
      places.push(place)
    }
    place.end = next
    if (wish !== undefined) place.fresh.push(wishes[wish]!)
  }

  const change = (from: number, to: number, words: string): Change => {
    const [before, first, last] = [letters[from - 1], letters[from], letters[to - 1]]
    const begin = before && (from === to || !first) ? behind(before) : first!
    return { from: begin, to: from === to ? begin : last ? behind(last) : letters[to]!, words }
  }
  return places.flatMap(({ start, end, fresh }) => {
    // A word comes and goes with the gap before it, but at the beginning of a line with the one behind.
    const gap = start && 1
    let from = starts[start]!
    let to = starts[end]! - 1
    let put = fresh.join(' ')
    if (start === end) {
      from -= gap
      to = from
      put = gap ? ` ${put}` : `${put} `
      const last = letters[from - 1]
      // Behind a bold word or a link, a new one isn't part of that.
      if (gap && from < text.length && last!.at + 1 === parts[last!.part]!.text.length) {
        to = ++from
        put = `${put.slice(1)} `
      }
    } else if (!put) {
      from -= gap
      to = Math.min(text.length, to + 1 - gap)
    } else {
      const [one, other] = [signsIn(text.slice(from, to)), signsIn(put)]
      const same = sharedEnds(one, other)
      from += one.slice(0, same.start).join('').length
      to -= one.slice(one.length - same.end).join('').length
      put = other.slice(same.start, other.length - same.end).join('')
      const kept = text.slice(from, to).indexOf(put)
      // What stays may be in the middle.
      if (put && kept > 0 && from + kept + put.length < to)
        return [change(from, from + kept, ''), change(from + kept + put.length, to, '')]
    }
    return change(from, to, put)
  })
}

/** A line goes with the break before it, unless that is the edge of a cell or a picture. */
function removeLine(parts: Part[], first: Place, last: Place): Change {
  const own = parts[first.part]!
  const lineAbove = own.text.slice(0, first.at).trimEnd().length
  const [above, below] = [parts[first.part - 1], parts[last.part + 1]]
  const change = { from: first, to: behind(last), words: '' }
  if (lineAbove) return { ...change, from: { part: first.part, at: lineAbove } }
  if (isInCell(own)) return change
  if (above && !isPicture(above) && !isInCell(above)) {
    return { ...change, from: { part: first.part - 1, at: above.text.length } }
  }
  // What is below may take the format of the line before.
  const isAlike =
    below && !isPicture(below) && kindOf(below) === kindOf(own) && `${boxesOf(below)}` === `${boxesOf(own)}`
  return { ...change, leavesLine: isAlike }
}

/** Where new lines belong, between two others. A quotation gets them only if both are in it. */
function addLines({ parts, endsLists }: Reading, words: string, gaps: string[], above?: Place, below?: Place) {
  const [upper, lower] = [above, below].map((place) => (place ? parts[place.part] : undefined))
  const [upperBoxes, lowerBoxes] = [boxesOf(upper), boxesOf(lower)]
  const boxes = upperBoxes.filter((box) => lowerBoxes.includes(box))
  const change = (place: Place, words: string) => ({ from: place, to: place, words })
  const between = parts.map((part, at) => ({ part, at })).slice((above?.part ?? -1) + 1, below?.part)
  if (gaps.some((gap) => gap.includes('\t'))) {
    const cells = between.filter(({ part }) => isInCell(part) && !part.text)
    return cells.length === 1 ? change({ part: cells[0]!.at, at: 0 }, words) : undefined
  }

  const [before, after] = [gaps[0]!, gaps.at(-1)!].map((gap) => gap.split('\n').length - 1) as [number, number]
  // Beside a list, a line is an entry unless a blank one parts them.
  const isApart = (above ? before : after) > (/li\d+ p\d/.test((upper ?? lower)?.path.join(' ') ?? '') ? 2 : 1)
  const isOpen = (own: string[]) => {
    const rest = own.slice(boxes.length).join(' ')
    return /^(li\d+)?$/.test(rest) || (!isApart && /^[uo]l\d+ li\d+$/.test(rest))
  }
  const empty = between.filter(({ part }) => !part.text && !isPicture(part) && boxesOf(part).join() === boxes.join())
  const isBehindPicture = !below && between.some(({ part }) => isPicture(part))
  if (empty.length && before > after) return change({ part: empty.at(-1)!.at, at: 0 }, `\n${words}`)
  // Behind a bold word or a link, a new line would be part of that.
  const isBetter =
    !empty.length && lower && isOpen(lowerBoxes) && upper?.path.some(isFormat) && !lower.path.some(isFormat)
  if (above && isOpen(upperBoxes) && !isBehindPicture && !isBetter) {
    const isInParagraph =
      lower && /^[ph]$/.test(kindOf(upper!) ?? '') && blockOf(upper!) === blockOf(lower) && before + after < 3
    return change(behind(above), `\n${words}`.replaceAll('\n', isInParagraph ? '\v' : '\n'))
  }
  if (empty.length) return change({ part: empty[0]!.at, at: 0 }, words)
  if (below && isOpen(lowerBoxes)) return change(below, `${words}\n`)
  const picture = between.findLast(({ part }) => isPicture(part) && !/^figure\d/.test(part.path.at(-2) ?? ''))
  if (isBehindPicture && picture) return change({ part: picture.at, at: 1 }, `\n${words}`)
  const isListEnd = endsLists && !isBehindPicture && /^[uo]l\d+ li\d+$/.test(upperBoxes.join(' '))
  return above && isListEnd ? change(behind(above), `\n\n${words}`) : undefined
}

/** Between two lines, there may be several line breaks. A tab parts the cells of a table. */
function linesOf(text: string) {
  const seen = text.replace(/[\u200b\u2060\ufeff]/g, '').trim()
  const pieces = seen.split(/(\s*[\n\t]\s*)/)
  const lines = pieces.filter((_, at) => at % 2 === 0).map((line) => line.replace(/\s+/g, ' '))
  /** The breaks before each line, and behind the last one. */
  return { lines: lines[0] ? lines : [], gaps: ['', ...pieces.filter((_, at) => at % 2), ''] }
}

/**
 * `wanted` was written after a look at the editor. Yields the changes in the order of the text. They may be half of what is
 * needed: new words go between the old ones of a link first.
 */
export function findChanges(reading: Reading, wanted: string) {
  const { shown, parts } = reading
  const refuse = (refusal: string) => ({ changes: [] as Change[], isHalf: false, refusal })
  const [old, wish] = [linesOf(shown), linesOf(wanted)]
  const rest = parts
    .flatMap(({ text }, part) => text.split('').flatMap((sign, at) => (isSeen(sign) ? { part, at } : [])))
    .values()
  const lines = old.lines.map((text) => {
    const letters = text.split('').map((sign) => (isSeen(sign) ? rest.next().value : undefined))
    return { text, letters }
  })
  if (lines.some(({ letters }) => !letters.at(-1)) || !rest.next().done) return refuse(HIDDEN)

  const pairs = pair(old.lines, wish.lines)
  const changed = pairs.filter((step) => old.lines[step.old!] !== wish.lines[step.wanted!])
  if (!changed.length) return refuse(wanted.trim() === shown.trim() ? '' : SAME)
  const isGone = (line: Line, wanted = '') => likeness(line.text, wanted) < 0.25
  const gone = changed.filter((step) => step.old !== undefined && isGone(lines[step.old]!, wish.lines[step.wanted!]))
  if (gone.length > 1 && gone.length > lines.length / 2) return refuse(MANY_LINES)

  const changes: Change[] = []
  let next = 0
  for (let at = 0; at < pairs.length; at++) {
    const step = pairs[at]!
    const line = lines[step.old!]
    if (line) {
      next = step.old! + 1
      if (step.wanted === undefined) changes.push(removeLine(parts, line.letters[0]!, line.letters.at(-1)!))
      else if (line.text !== wish.lines[step.wanted]) changes.push(...changesIn(line, wish.lines[step.wanted]!, parts))
      continue
    }
    while (pairs[at + 1] && pairs[at + 1]!.old === undefined) at++
    const end = pairs[at]!.wanted! + 1
    const words = wish.lines.slice(step.wanted, end).join('\n')
    const [above, below] = [lines[next - 1]?.letters.at(-1), lines[next]?.letters[0]]
    const added = addLines(reading, words, wish.gaps.slice(step.wanted, end + 1), above, below)
    if (!added) return refuse(NO_PLACE)
    changes.push(added)
  }
  if (changes.length > MOST_CHANGES) return refuse(MANY_LINES)
  let isHalf = false
  const hasSameCells = shown.trim().split('\t').length === wanted.trim().split('\t').length
  for (const [at, { from, to, words }] of changes.entries()) {
    const pieces = parts.slice(from.part, to.part + 1).map(({ text, path }, nth) => {
      const end = from.part + nth === to.part ? to.at : text.length
      return { text: text.slice(nth ? 0 : from.at, end), path }
    })
    if (!hasSameCells && pieces.some(isInCell)) return refuse(CELLS)
    // Typed anew elsewhere, a text would lose its links and bold words.
    const taken = pieces.reduce((all, { text }) => all + text, '').trim()
    const isMoved = taken && !words && changes.some((change) => change.words.includes(taken))
    const isMarked = pieces.some(({ text, path }) => text.trim() && path.some(isFormat))
    if (pieces.slice(1, -1).some(isPicture) || (isMoved && isMarked)) return refuse(MIXED)
    // A new text for a whole link would land beside it.
    const [link] = pieces.filter(({ text, path }) => text.length > 1 && path.some((name) => /^a\d/.test(name)))
    const isEdge = !from.at || to.at === parts[to.part]!.text.length
    if (words && link === pieces[0] && isEdge) {
      changes[at] = { from: behind(from), to: behind(from), words }
      isHalf = true
    }
  }
  return { changes, isHalf, refusal: '' }
}

/**
 * A plain text is written anew where its blank lines change, or too much else. Where a browser reports two line breaks between
 * paragraphs, or one between lines, it reports one more, and as many again, for each blank line. A single one within a
 * paragraph becomes `\v`. In a first text, each line break counts.
 */
export function asWhole({ shown, parts }: Reading, wanted: string, isNeeded: boolean) {
  const hasParagraphs = parts.some(({ path }) => path.some((name) => /^p\d/.test(name)))
  const breaks = /\S\s*\n\s*\S/.test(shown) ? (hasParagraphs ? 2 : 1) : 0
  const hasBreaks = hasParagraphs && /\S *\n *\S/.test(shown)
  const linesOf = (text: string) =>
    text.replace(/[\u200b\ufeff]/g, '').replace(/ *\n(?: *\n)*/g, (gap) => {
      const count = gap.split('\n').length - 1
      if (!breaks) return '\n'.repeat(count)
      if (count === 1 && hasBreaks) return '\v'
      return '\n'.repeat(count > breaks ? 1 + Math.max(1, Math.round((count - breaks) / (breaks + 1))) : 1)
    })
  const blanksIn = (text: string) => linesOf(text.trim()).split('\n\n').length
  return isNeeded || !breaks || blanksIn(shown) !== blanksIn(wanted) ? linesOf(wanted) : undefined
}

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
  /** Delete is pressed behind the words. */
  takesNext?: boolean
}

interface Line {
  text: string
  /** Where each of its letters is. */
  letters: (Place | undefined)[]
}

const ONE_BY_ONE =
  '바뀐 곳이 너무 많거나 사진이 섞여 있어요. 사진과 서식이 남도록 한 줄 안에서 한 곳씩 나눠 바꾸세요. 사진까지 모두 지우고 새로 쓸 때만 먼저 빈 글로 비우세요.'
const SAME = '지금 글과 같아요. 빈 줄이나 빈칸의 수는 바꿀 수 없어요.'
const HIDDEN = '화면에 보이지 않는 글이 섞여 있어 바꿀 수 없어요. 사용자가 직접 바꾸게 안내하세요.'
const CELLS = '표의 줄이나 칸은 더하거나 뺄 수 없어요. 칸 사이의 탭은 그대로 두고 칸 안의 글만 바꾸세요.'
const NO_PLACE =
  '인용, 목록, 표, 사진 곁이라 새 줄을 쓸 자리가 없어요. 사용자에게 그 자리에 빈 줄을 만들어 달라고 부탁한 뒤 다시 쓰세요.'

const isSeen = (sign: string) => /[^\s\u200b\u2060]/.test(sign)
const signsIn = (text: string) => Array.from(new Intl.Segmenter().segment(text), ({ segment }) => segment)
const bare = (text: string) => text.replace(/\s/g, '')
const behind = ({ part, at }: Place) => ({ part, at: at + 1 })
export const isBefore = (one: Place, other: Place) =>
  one.part < other.part || (one.part === other.part && one.at < other.at)

const isPicture = ({ path }: Part) => /^(img|video|iframe|hr)\d/.test(path.at(-1) ?? '')
const isLink = ({ path }: Pick<Part, 'path'>) => path.some((name) => /^a\d/.test(name))
const isMarked = ({ path }: Part) => path.some((name) => /^(a|b|strong|i|em|u|s|del|mark|code|sub|sup)\d/.test(name))
const isHeading = ({ path }: Part) => path.some((name) => /^h\d/.test(name))
const boxesOf = (part?: Part) => part?.path.filter((name) => /^(blockquote|[uo]l|li|table|t[dh])\d/.test(name)) ?? []
const isInCell = (part: Part) => boxesOf(part).some((name) => name.startsWith('t'))

/** How many signs two texts share at their beginning, and behind that at their end. */
function sharedEnds(one: ArrayLike<string>, other: ArrayLike<string>) {
  const most = Math.min(one.length, other.length)
  let start = 0
  while (start < most && one[start] === other[start]) start++
  let end = 0
  while (end < most - start && one[one.length - 1 - end] === other[other.length - 1 - end]) end++
  return { start, end }
}

/** How much of the old text is left at the ends of the wanted one, from 0 to 1. */
function likeness(old: string, wanted: string) {
  const { start, end } = sharedEnds(old, wanted)
  return (start + end) / old.length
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
    if (old[i] === wanted[j]) pairs.push({ old: i++, wanted: j++ })
    else if (left[i]![j] === left[i]![j + 1]! + 1) pairs.push({ wanted: j++ })
    else if (left[i]![j] === left[i + 1]![j]! + 1) pairs.push({ old: i++ })
    else pairs.push({ old: i++, wanted: j++ })
  }
  return pairs
}

/** What lies between two places, in each part. */
const piecesOf = (parts: Part[], from: Place, to: Place) =>
  parts.slice(from.part, to.part + 1).flatMap(({ text }, nth) => {
    const part = from.part + nth
    const [start, end] = [nth ? 0 : from.at, part === to.part ? to.at : text.length]
    return start < end ? [{ from: { part, at: start }, to: { part, at: end }, words: '' }] : []
  })

/** New words take the place of the first plain ones, and the rest goes. */
function typeOver(parts: Part[], pieces: Change[], words: string): Change[] {
  const remove = (pieces: Change[]) => pieces.slice(0, 1).map((first) => ({ ...first, to: pieces.at(-1)!.to }))
  if (!words) return remove(pieces)
  const written = pieces.filter(({ from, to }) => parts[from.part]!.text.slice(from.at, to.at).trim())
  const piece = written.find(({ from }) => !isMarked(parts[from.part]!)) ?? written[0] ?? pieces[0]!
  const [before, after] = [pieces.slice(0, pieces.indexOf(piece)), pieces.slice(pieces.indexOf(piece) + 1)]
  let { from, to } = piece
  const own = parts[from.part]!
  if (isLink(own) && signsIn(own.text).length > 1 && (!from.at || to.at === own.text.length)) {
    // Beside the first and last letters of a link, they would land outside.
    const signs = signsIn(own.text.slice(from.at, to.at))
    if (!from.at) before.push({ from, to: { ...from, at: signs[0]!.length }, words: '' })
    from = from.at ? from : before.at(-1)!.to
    to = { ...to, at: Math.max(from.at, to.at - signs.at(-1)!.length) }
  }
  return [...remove(before), { from, to, words, takesNext: to.at < piece.to.at }, ...remove(after)]
}

/** The places in which the words of a line differ. */
function changesIn({ text, letters }: Line, wanted: string, parts: Part[]): Change[] {
  const [words, wishes] = [text, wanted].map((line) => line.split(/(?<= )/)) as [string[], string[]]
  const hasLink = letters.some((letter) => letter && isLink(parts[letter.part]!))
  const places: { from: number; to: number; put: string; isAlone: boolean }[] = []
  for (const step of pair(words, wishes)) {
    const [word, put] = [words[step.old!] ?? '', wishes[step.wanted!] ?? '']
    // It stays, or only a number changes: a bold price stays bold if its label changes, too.
    const isAlone = word === put || (!hasLink && word.replace(/[\d,.]/g, '') === put.replace(/[\d,.]/g, ''))
    const last = places.at(-1) ?? { to: 0, put: '', isAlone: true }
    const to = last.to + word.length
    if (last.isAlone || isAlone) places.push({ from: last.to, to, put, isAlone })
    else Object.assign(last, { to, put: last.put + put })
  }

  const select = (from: number, to: number) => {
    const [start, end] = [letters[from] ?? behind(letters[from - 1]!), letters[to - 1]]
    return [start, from === to ? start : end ? behind(end) : letters[to]!] as const
  }
  return places.flatMap(({ from, to, put }) => {
    if (text.slice(from, to) === put) return []
    const [old, fresh] = [signsIn(text.slice(from, to)), signsIn(put)]
    const { start, end } = sharedEnds(old, fresh)
    const rest = fresh.slice(start, fresh.length - end).join('')
    const [first, last] = select(
      from + old.slice(0, start).join('').length,
      to - old.slice(old.length - end).join('').length,
    )
    const pieces = piecesOf(parts, first, last)
    if (!pieces.length && rest[0] === ' ' && isLink(parts[first.part]!) && !letters[from + start]) {
      // Some editors continue a link at its end. A line of its own isn't part of it, and is then joined.
      return [
        { from: first, to: { part: first.part + 1, at: 0 }, words: ' ' },
        { from: first, to: first, words: `\n${rest.trim()}` },
      ]
    }
    if (!pieces.length) return { from: first, to: last, words: rest }
    // Over several formats, equal letters at the ends are chance.
    const isApart = rest && pieces.length > 1
    return isApart ? typeOver(parts, piecesOf(parts, ...select(from, to)), put) : typeOver(parts, pieces, rest)
  })
}

/** A line goes with the break before it, unless that is the edge of a cell or a picture. */
function removeLine(parts: Part[], first: Place, last: Place): Change {
  const own = parts[first.part]!
  const [above, below] = [parts[first.part - 1], parts[last.part + 1]]
  const isBeside = (part?: Part): part is Part => !!part && !isPicture(part) && ![own, part].some(isInCell)
  const change = { from: first, to: behind(last), words: '' }
  const lineAbove = own.text.slice(0, first.at).trimEnd().length
  if (lineAbove) return { ...change, from: { part: first.part, at: lineAbove } }
  // A paragraph goes with one of the blank lines around it.
  const isSpaced = above?.text === '' && (!below || (isBeside(below) && !below.text)) && isBeside(parts[first.part - 2])
  const start = first.part - (isSpaced ? 2 : 1)
  if (isBeside(above)) return { ...change, from: { part: start, at: parts[start]!.text.length } }
  // Joined with an empty line, a heading would become a paragraph.
  const isAlike = isBeside(below) && `${boxesOf(below)}` === `${boxesOf(own)}` && ![own, below].some(isHeading)
  return { ...change, takesNext: isAlike }
}

/** Where new lines belong, between two others. */
function addLines({ parts, endsLists }: Reading, words: string, gaps: string[], above?: Place, below?: Place) {
  const [upper, lower] = [above, below].map((place) => place && parts[place.part])
  const change = (place: Place, words: string): Change => ({ from: place, to: place, words })
  const between = parts.map((part, at) => ({ ...part, at })).slice((above?.part ?? -1) + 1, below?.part)
  if (gaps.some((gap) => gap.includes('\t'))) {
    const cells = between.filter((part) => isInCell(part) && !part.text)
    return cells.length === 1 ? change({ part: cells[0]!.at, at: 0 }, words) : undefined
  }

  const outer = boxesOf(upper).filter((box) => boxesOf(lower).includes(box))
  const free = between.filter((part) =>
    isPicture(part) ? !/figure/.test(`${part.path}`) : !part.text && `${boxesOf(part)}` === `${outer}`,
  )
  const fill = (part: (typeof free)[number]) =>
    isPicture(part) ? change({ part: part.at, at: 1 }, `\n${words}`) : change({ part: part.at, at: 0 }, words)
  const last = between.at(-1)
  // Behind some pictures, no line can begin. The words would land above them.
  if (above && !below && last && isPicture(last) && !free.includes(last)) return undefined
  if (!below && free.length) return fill(free.at(-1)!)

  const [before, after] = [gaps[0]!, gaps.at(-1)!].map((gap) => gap.split('\n').length - 1) as [number, number]
  /** In no other quotation, list or table than both. An entry follows another one unless a blank line parts them. */
  const fits = (part: Part, gap: number) => {
    const own = boxesOf(part).slice(outer.length).join(' ')
    const isApart = gap > (/li\d+ p\d/.test(part.path.join(' ')) ? 2 : 1)
    return /^(li\d+)?$/.test(own) || (!isApart && /^[uo]l\d+ li\d+$/.test(own))
  }
  /** The nearer line is the better one, then an entry, then one without a format. */
  const rank = (part: Part, gap: number) =>
    gap * 4 - 2 * Number(boxesOf(part).some((box) => box.startsWith('li'))) + Number(isMarked(part))
  const isBelow = lower && fits(lower, after) && !isHeading(lower)
  if (above && upper && fits(upper, before) && !(isBelow && rank(lower, after) < rank(upper, before))) {
    const own = upper.path.find((name) => /^p\d/.test(name))
    const isInParagraph = own && lower?.path.includes(own) && before + after < 3
    return change(behind(above), `\n${words}`.replaceAll('\n', isInParagraph ? '\v' : '\n'))
  }
  const empty = free.find((part) => !isPicture(part))
  if (empty && !(isBelow && after < before)) return fill(empty)
  if (isBelow && isLink(lower)) return [change({ part: below!.part, at: 0 }, words), change(below!, '\n')]
  if (isBelow) return change(below!, `${words}\n`)
  if (free[0]) return fill(free[0])
  const isListEnd = endsLists && /^[uo]l\d+ li\d+$/.test(boxesOf(upper).join(' '))
  return above && isListEnd ? change(behind(above), `\n\n${words}`) : undefined
}

/** Between two lines, there may be several line breaks. A tab parts the cells of a table. */
function linesOf(text: string, hasCells: boolean) {
  const seen = text.replace(/[\u200b\u2060\ufeff]/g, '').trim()
  const pieces = seen.split(hasCells ? /(\s*[\n\t]\s*)/ : /(\s*\n\s*)/)
  const lines = pieces.filter((_, at) => at % 2 === 0).map((line) => line.replace(/\s+/g, ' '))
  /** The breaks before each line, and behind the last one. */
  return { lines: lines[0] ? lines : [], gaps: ['', ...pieces.filter((_, at) => at % 2), ''] }
}

/** `wanted` was written after a look at the editor. Yields the changes in the order of the text. */
export function findChanges(reading: Reading, wanted: string) {
  const { shown, parts } = reading
  const refuse = (refusal: string) => ({ changes: [] as Change[], refusal })
  const [tabs, wantedTabs] = [shown, wanted].map((text) => text.trim().split('\t').length) as [number, number]
  // What is outside a table can change also if its tabs were copied as spaces.
  const [old, wish] = [linesOf(shown, wantedTabs >= tabs), linesOf(wanted, wantedTabs >= tabs)]
  const rest = parts
    .flatMap(({ text }, part) => text.split('').flatMap((sign, at) => (isSeen(sign) ? { part, at } : [])))
    .values()
  const lines = old.lines.map((text) => {
    const letters = text.split('').map((sign) => (isSeen(sign) ? rest.next().value : undefined))
    return { text, letters }
  })
  if (lines.some(({ letters }) => !letters.at(-1)) || !rest.next().done) return refuse(HIDDEN)

  const pairs = pair(old.lines, wish.lines)
  const gone = pairs.filter(
    ({ old: at, wanted }) => at !== undefined && likeness(old.lines[at]!, wish.lines[wanted!] ?? '') < 0.25,
  )
  if (gone.length > 1 && gone.length > (lines.length * 2) / 3) return refuse(ONE_BY_ONE)

  // Among lines that are all apart, a new one needs a blank line, too.
  const hasBlank = ({ letters }: Line, at: number) =>
    parts.slice(lines[at]!.letters.at(-1)!.part + 1, letters[0]!.part).some((part) => !part.text && !isPicture(part))
  const isApart = lines[1] && lines.slice(1).every(hasBlank) && /^(\n\s*\n)(,\1)*$/.test(`${wish.gaps.slice(1, -1)}`)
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
    changes.push(...[added].flat())
    for (const change of isApart ? [added].flat() : [])
      if (!/li\d/.test(`${parts[change.from.part]!.path}`)) change.words = change.words.replace(/\n+/g, '\n\n')
  }
  if (!changes.length) return refuse(wanted.trim() === shown.trim() ? '' : SAME)
  const touched = changes.map(({ from, to }) => parts.slice(from.part, to.part + 1))
  if (tabs !== wantedTabs && touched.flat().some(isInCell)) return refuse(CELLS)
  // A line that is typed anew elsewhere, or as a part of another one, would lose its links and bold words.
  const unlike = pairs.map((step) => [old.lines[step.old!] ?? '', wish.lines[step.wanted!] ?? ''] as const)
  const all = unlike.flatMap(([one, other]) => (one === other ? [] : [bare(one), bare(other)]))
  const isMoved = ({ from, to, words }: Change) => {
    const pieces = words ? [] : piecesOf(parts, from, to)
    const gone = bare(pieces.map(({ from, to }) => parts[from.part]!.text.slice(from.at, to.at)).join(''))
    const isLine = gone && all.includes(gone) && pieces.some(({ from }) => isMarked(parts[from.part]!))
    return isLine && changes.some(({ words }) => bare(words).includes(gone))
  }
  if (changes.some(isMoved)) return refuse(ONE_BY_ONE)
  const hasPicture = touched.some((pieces) => pieces.slice(1, -1).some(isPicture))
  // Each takes a quarter of a second.
  return hasPicture || changes.length > 40 ? refuse(ONE_BY_ONE) : { changes, refusal: '' }
}

/**
 * A plain text is written anew where its blank lines change, or too much else: not where some words that stay are in a `span`,
 * which may be a template's field. For each blank line a browser reports one line break more than between two lines, and as
 * many again. A single one within a paragraph becomes `\v`. A text of one line doesn't tell: there, each line break counts.
 */
export function asWhole({ shown, parts }: Reading, wanted: string, isNeeded: boolean) {
  const written = parts.filter(({ text }) => text)
  const isField = ({ path }: Part) => path.some((name) => name.startsWith('span'))
  const keepsField = written.some((part) => isField(part) && wanted.includes(part.text.trim()))
  if (keepsField && !written.every(isField)) return undefined
  if (![shown, wanted].every((text) => /\S\s*\n\s*\S/.test(text))) return wanted
  const breaks = written.some(({ path }) => path.some((name) => /^p\d/.test(name))) ? 2 : 1
  const hasBreaks = breaks === 2 && /\S *\n *\S/.test(shown)
  const linesOf = (text: string) =>
    text.replace(/[\u200b\ufeff]/g, '').replace(/ *\n(?: *\n)*/g, (gap) => {
      const count = gap.split('\n').length - 1
      const blanks = count > breaks ? Math.round((count - breaks) / (breaks + 1)) || 1 : 0
      return count === 1 && hasBreaks ? '\v' : '\n'.repeat(1 + blanks)
    })
  const [old, wish] = [shown, wanted].map((text) => linesOf(text.trim()).split('\n\n').length) as [number, number]
  const isSpaced = wish !== old && (wish > 1 || breaks === 1)
  const isApart = (text: string) => !/[^\n][\n\v][^\n]/.test(text.trim())
  // Who writes an answer anew puts two line breaks for a blank line.
  const isAnew = old > 1 && wish === 1 && /\n *\n/.test(wanted.trim()) && bare(wanted) !== bare(shown)
  const isOwn = isAnew && !hasBreaks && isApart(wanted) === isApart(linesOf(shown))
  return isNeeded || isSpaced ? (isOwn ? wanted : linesOf(wanted)) : undefined
}

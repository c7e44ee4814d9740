import type { McpToolInfo } from './diagnosis.js'
import { prefixDistances } from './typo-distance.js'

/**
 * Finds tools in spite of typos, initials and the wrong input language. All text is first converted to the keys that type
 * it on the Korean 2-set keyboard, so "쿠폰" equals "znvhs" and a wrong letter in a syllable is one wrong key.
 */

const LETTERS_BY_KEYS =
  'r:ㄱㄲ s:ㄴ e:ㄷㄸ f:ㄹ a:ㅁ q:ㅂㅃ t:ㅅㅆ d:ㅇ w:ㅈㅉ c:ㅊ z:ㅋ x:ㅌ v:ㅍ g:ㅎ ' +
  'rt:ㄳ sw:ㄵ sg:ㄶ fr:ㄺ fa:ㄻ fq:ㄼ ft:ㄽ fx:ㄾ fv:ㄿ fg:ㅀ qt:ㅄ ' +
  'k:ㅏ o:ㅐㅒ i:ㅑ j:ㅓ p:ㅔㅖ u:ㅕ h:ㅗ y:ㅛ n:ㅜ b:ㅠ m:ㅡ l:ㅣ hk:ㅘ ho:ㅙ hl:ㅚ nj:ㅝ np:ㅞ nl:ㅟ ml:ㅢ'
const KEYS = new Map(
  LETTERS_BY_KEYS.split(' ').flatMap((entry) => {
    const [keys = '', letters = ''] = entry.split(':')
    return [...letters].map((letter) => [letter, keys] as const)
  }),
)
const keysOf = (letters: string) => [...letters].map((letter) => KEYS.get(letter) ?? '')
const CHO = keysOf('ㄱㄲㄴㄷㄸㄹㅁㅂㅃㅅㅆㅇㅈㅉㅊㅋㅌㅍㅎ')
const JUNG = keysOf('ㅏㅐㅑㅒㅓㅔㅕㅖㅗㅘㅙㅚㅛㅜㅝㅞㅟㅠㅡㅢㅣ')
const JONG = keysOf(' ㄱㄲㄳㄴㄵㄶㄷㄹㄺㄻㄼㄽㄾㄿㅀㅁㅂㅄㅅㅆㅇㅈㅊㅋㅌㅍㅎ')

export function toKeys(text: string | null | undefined): string {
  let keys = ''
  for (const character of (text ?? '').normalize('NFC').toLowerCase()) {
    const offset = character.charCodeAt(0) - 0xac00
    keys +=
      offset >= 0 && offset < 11_172
        ? `${CHO[Math.floor(offset / 588)]}${JUNG[Math.floor(offset / 28) % 21]}${JONG[offset % 28]}`
        : (KEYS.get(character) ?? character)
  }
  return keys
}

const wordsOf = (keys: string): string[] => keys.match(/[a-z0-9]+/g) ?? []

interface SearchField {
  words: string[]
  /** All words joined. A term has no separators, so only this text is searched for it. */
  compact: string
}
function searchField(text: string): SearchField {
  const words = wordsOf(toKeys(text))
  return { words, compact: words.join('') }
}

const indexes = new WeakMap<McpToolInfo, { head: SearchField; body: SearchField }>()
function indexOf(tool: McpToolInfo) {
  let index = indexes.get(tool)
  if (!index) {
    index = { head: searchField([tool.title, tool.name, tool.category].join(' ')), body: searchField(tool.description) }
    indexes.set(tool, index)
  }
  return index
}

const typoLimit = ({ length }: string) => (length < 3 ? 0 : length < 5 ? 1 : length < 7 ? 2 : length < 10 ? 3 : 4)

/** Matches if the term's keys appear in order, and close together, from the start of a word on. */
function initialsMatch(term: string, { words, compact }: SearchField): boolean {
  let start = 0
  for (const word of words) {
    if (word[0] === term[0]) {
      const end = Math.min(compact.length, start + term.length * 3)
      let found = 0
      for (let at = start; at < end; at++) if (compact[at] === term[found] && ++found === term.length) return true
    }
    start += word.length
  }
  return false
}

/**
 * Returns a function that scores a tool for one word of the query. Descriptions share most of their words, so each word
 * is measured once.
 */
function termScorer(term: string) {
  const limit = typoLimit(term)
  const shortest = Math.ceil(term.length - limit / 2)
  const measured = new Map<string, number>()

  function distanceTo(candidate: string): number {
    if (candidate.length < term.length - limit) return Infinity
    const width = Math.min(candidate.length, term.length + limit)
    const distances = prefixDistances(term, candidate, width, limit)
    if (!distances) return Infinity
    let best = candidate.length === width ? distances[width]! : Infinity
    // Prefixes count too, so that a particle at the end of the query or of the word doesn't prevent a match.
    if (term.length >= 4)
      for (let length = shortest; length <= width; length++) best = Math.min(best, distances[length]!)
    return best
  }

  function closestTypo({ words }: SearchField): number | null {
    if (!limit) return null
    let best = Infinity
    for (let at = 0; at < words.length && best > 0; at++) {
      const word = words[at]!
      // The user may have left out a space. Very short words would match by chance.
      const candidate = word.length >= 3 && word.length < term.length ? word + (words[at + 1] ?? '') : word
      let distance = measured.get(candidate)
      if (distance === undefined) {
        distance = distanceTo(candidate)
        measured.set(candidate, distance)
      }
      best = Math.min(best, distance)
    }
    return best <= limit ? best : null
  }

  return (tool: McpToolInfo): number => {
    const { head, body } = indexOf(tool)
    if (head.compact.includes(term)) return 60
    if (term.length >= 2 && term.length <= 6 && initialsMatch(term, head)) return 40
    if (body.compact.includes(term)) return 30
    const inHead = closestTypo(head)
    if (inHead !== null) return 20 - inHead
    const inBody = closestTypo(body)
    return inBody === null ? 0 : 10 - inBody
  }
}

/**
 * Returns the tools that match every word of the query, best first. Those that score under half of the best are omitted.
 */
export function searchTools(tools: readonly McpToolInfo[], query: string): McpToolInfo[] {
  let matches = tools.map((tool) => ({ tool, total: 0 }))
  for (const term of wordsOf(toKeys(query))) {
    const scoreOf = termScorer(term)
    matches = matches.filter((match) => {
      const score = scoreOf(match.tool)
      match.total += score
      return score > 0
    })
  }
  const best = matches.reduce((most, { total }) => Math.max(most, total), 0)
  return matches
    .filter(({ total }) => total * 2 >= best)
    .sort((one, other) => other.total - one.total)
    .map(({ tool }) => tool)
}

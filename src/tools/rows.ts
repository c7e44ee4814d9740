/** The world for the notes on other people's pages, some of which have another `Map`. */
export const ROWS_WORLD = 'wrenfield-rows'

type Control = HTMLInputElement
/** With the weight of each: an order's number says more than a word, and a count says little. */
type Texts = Map<string, number>
interface Entry {
  row: Element
  texts: Texts
  /** The controls of its list, by each text of their rows. Empty for the only control of its kind. */
  owners: Map<string, { text: string; control: Control }[]>
}

/**
 * Many lists use the elements of a row again for another entry, and all rows have the same buttons. So each look notes the
 * texts around every control, and a step compares them with what stands there now. It is refused
 * - if another entry of the list has come into the row, or another row is more like the one that was seen;
 * - if what tells the entry apart, such as its number or name, has gone or stands elsewhere. That can also change by itself,
 *   so after another look the next step goes through.
 *
 * Runs in pages from its source, and may use nothing outside itself.
 */
function createRows() {
  const CONTROLS = 'a, button, input, select, textarea, [role=button], [role=checkbox], [role=switch], [role=combobox]'
  /** What shows one entry. Some frameworks put the whole page into a section. */
  const PARTS = 'tr, li, [role=row], section:not(:has(main)), article, dialog, [role*=dialog]'
  /** Times, sums and small numbers, which say little, but not "5번 테이블", "#12" and "2026-12-24". */
  const COUNTS = /(?<!\d)(?!^\d+[번호])(?:\d[\d,.:]*(?=\s*[%/]|[가-힣])|\d+(?:[,.:]\d+)+|(?<![#-])\d{1,2}(?!\d))/g
  /** By control, and by kind where there is only one, which the page may replace. */
  const entries = new Map<Element | string, Entry>()
  const read = new Map<Element, Texts>()
  /** The fields that the agent has filled in since its last look, with what stood there. */
  const filled = new Map<Control, string>()
  /** The kinds of control that were refused since the last look, and before it. */
  let refused = new Set<string>()
  let refusedBefore = refused

  /** The same in all rows. Icons without a name are told apart by their place. */
  const kindOf = (control: Control) =>
    [
      control.localName,
      control.type,
      control.closest('td')?.cellIndex,
      control.ariaLabel ||
        control.placeholder ||
        (control.localName !== 'select' && control.textContent.trim()) ||
        [...control.parentNode.childNodes].indexOf(control),
    ].join()

  const partOf = (control: Control) => control.closest(PARTS) ?? control.parentElement.closest(':not(label)')

  /** All that surrounds a control, but no other one of its kind. */
  const rowOf = (node: Element, others: Control[]): Element =>
    others.some((one) => node.parentElement.contains(one)) ? node : rowOf(node.parentElement, others)
  const rowsOf = (all: Control[]) => new Map(all.map((one, at) => [one, rowOf(one, [all[at - 1], all[at + 1]])]))

  function textsOf(row: Element) {
    if (read.has(row)) return read.get(row)
    const texts: Texts = new Map()
    // First, as an order's number is often also the value of its checkbox.
    for (const { value, alt } of row.querySelectorAll<Control>('input, textarea, img'))
      if (value || alt) texts.set(value || alt, 0.5)
    const walker = document.createTreeWalker(row, NodeFilter.SHOW_TEXT)
    while (texts.size < 1_000 && walker.nextNode()) {
      const { data, parentElement, nextSibling } = walker.currentNode as Text
      // Some frameworks part a number from its unit.
      const text = data.trim() + ((/\d$/.test(data) && /^[%개건명원](?![가-힣])/.exec(nextSibling?.nodeValue)) || '')
      if (!text || parentElement.closest('option, script, style')) continue
      const words = text.replace(COUNTS, '').trim()
      if (words !== text) texts.set(text, 0.25)
      if (/\d/.test(words)) texts.set(words, 3)
      else if (words && !parentElement.closest('button, [role=button]')) texts.set(words, 1)
    }
    return read.set(row, texts).get(row)
  }

  function weigh(texts: Texts, isCounted: (text: string) => boolean) {
    let sum = 0
    for (const [text, weight] of texts) if (isCounted(text)) sum += weight
    return sum
  }

  /** Compares the entry that was seen with what stands in its row now. */
  function compare(control: Control, isLook = false) {
    const entry = entries.get(control) ?? entries.get(kindOf(control))
    if (!entry) return {}
    const { texts, owners } = entry
    const row = entry.row.contains(control) ? entry.row : partOf(control)
    const now = textsOf(row)
    const replaced = [...filled.values()]
    const gone = weigh(texts, (text) => !now.has(text) && !replaced.includes(text))
    if (!gone) return {}
    /** A small number that goes on in another row, as "3번" in a queue, may stay while the next entry takes the place. */
    const isPlace = (text: string) =>
      /^\D*\d{1,3}\D*$/.test(text) &&
      [-1, 1].some((by) => owners.has(text.replace(/\d+/, (it) => `${Number(it) + by}`.padStart(it.length, '0'))))
    const leftOf = (other: Entry, there = now) => weigh(other.texts, (text) => there.has(text) && !isPlace(text))
    if (owners.size === 0) {
      // After the look, texts that only go, as with a closed menu, or that repeat a field are no sign of another entry.
      const filledIn = [...filled.keys()].flatMap(({ value }) => [value, `${value}`.replace(COUNTS, '').trim()])
      const isNew = isLook || weigh(now, (text) => !texts.has(text) && !filledIn.includes(text)) >= 1
      // Outside of parts, the text beside a button is often its state. In them, the more has gone, the more must be left.
      return { hasChanged: isNew && (gone > 2 || (gone >= 1 && row.matches(PARTS) && leftOf(entry) <= gone ** 3)) }
    }
    const ownersOf = (text: string) => owners.get(text)?.slice(0, 5) ?? []
    // A new order may have all else in common with the one that was seen, such as its state.
    const own = [...texts.keys()].filter((text) => ownersOf(text).length === 1 && !replaced.includes(text))
    const kept = (own[0] ? own : [...texts.keys()]).filter((text) => now.has(text))
    const isSure = !kept.every(isPlace)
    if (gone < 1 && isSure) return {}
    const left = leftOf(entry)
    const isAt = (place: Element, text: string) => place.isConnected && textsOf(place).has(text)
    const isRival = (one: Entry, text: string) => leftOf(one) >= left + (isSure ? 0.25 : 0) && !isAt(one.row, text)
    const moved = own.filter((text) => !now.has(text) && isAt(row.parentElement, text))
    const isOther =
      [...now.keys()].some((text) => ownersOf(text).some((one) => isRival(entries.get(one.control), text))) ||
      (moved[0] && (!isSure || [...row.parentElement.children].some((one) => leftOf(entry, textsOf(one)) > left)))
    const hasMoved = moved.some((text) => !isSure || texts.get(text) >= 1)
    // Next to a number of its place, running times can look like another entry each second.
    const mayPass = gone < 1 && kept[0] && refusedBefore.has(kindOf(control))
    return { isOther: isOther && !mayPass, hasChanged: hasMoved || gone > 2 || (gone >= 1 && !kept[0]) }
  }

  return {
    /** Whether a step has to be refused. While the mouse is down, texts change by the press itself. */
    check(control: Control, isPressed: boolean) {
      read.clear()
      const { isOther, hasChanged } = compare(control)
      const kind = kindOf(control)
      if (isOther || (hasChanged && !isPressed && !refusedBefore.has(kind))) return Boolean(refused.add(kind))
      if (control.matches(':read-write')) filled.set(control, filled.get(control) ?? control.value)
      // By its own press, the page may go on to the next entry.
      else if (isPressed) refusedBefore.clear()
      return false
    },
    /** Returns the controls that belong to another entry than at the last look. */
    note() {
      read.clear()
      const controls = [...document.querySelectorAll<Control>(CONTROLS)]
      const others = controls.filter((control) => Object.values(compare(control, true)).includes(true))
      refusedBefore = refused
      refused = new Set()
      filled.clear()
      entries.clear()
      for (const alike of Map.groupBy(controls, kindOf).values()) {
        if (!alike[1]) {
          const entry = { row: partOf(alike[0]), texts: textsOf(partOf(alike[0])), owners: new Map() }
          entries.set(kindOf(alike[0]), entry).set(alike[0], entry)
          continue
        }
        const inner = rowsOf(alike)
        const own = (one: Control) => [...textsOf(inner.get(one))].filter(([, weight]) => weight >= 1)
        const counts = Map.groupBy(alike.flatMap(own), ([text]) => text)
        // The same list may stand once more behind another tab, and a row may hold its button once more, as for phones.
        const lists = [...Map.groupBy(alike, (one) => one.checkVisibility()).values()]
        for (const list of lists.every((one) => one[1]) ? lists : [alike]) {
          const rows = rowsOf(list)
          const holdsMore = (one: Control, at: number) =>
            [-2, -1, 1, 2].filter((by) => rows.get(one)?.contains(alike[at + by]))[1]
          for (const one of alike.filter(holdsMore))
            if (own(one).some(([text]) => !counts.get(text)[1])) rows.set(one, inner.get(one))
          const pairs = [...rows].flatMap(([control, row]) => [...textsOf(row)].map(([text]) => ({ text, control })))
          const owners = Map.groupBy(pairs, ({ text }) => text)
          for (const [control, row] of rows) {
            // What all rows have tells none apart.
            const texts = new Map([...textsOf(row)].filter(([text]) => owners.get(text).length < rows.size))
            entries.set(control, { row, texts, owners })
          }
        }
      }
      return others
    },
  }
}

export const NOTE_ROWS = `(globalThis.__wfRows ??= (${createRows})()).note()`

/** Texts are compared by their names, and web components aren't looked into. */
export const IS_OTHER =
  'function (isPressed) { return Boolean(this.closest && document.contains(this) && globalThis.__wfRows?.check(this, isPressed)) }'

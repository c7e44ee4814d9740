export const ROWS_WORLD = 'wrenfield-rows'
/**
 * Many lists use the elements of a row again for another entry, and all rows have the same buttons. So each look notes the
 * words that tell a control's row apart, and before a step most of them must still be there. Returns the controls that
 * belong to another entry than at the last look. On other people's pages it needs a world of its own: some have another
 * `Map`.
 */
export const NOTE_ROWS = `(() => (globalThis.__wfRows ??= (() => {
  const CONTROLS = 'a, button, input, select, textarea, [role=button], [role=checkbox], [role=switch], [role=combobox]'
  /** Some frameworks put the whole page into a section. */
  const PARTS = 'tr, li, [role=row], section:not(:has(main)), article, dialog, [role=dialog], [role=alertdialog]'
  const FIELDS = ':read-write, [role=combobox]'
  const NO_TEXT = 'option, script, style'
  const NO_WORD = 'a[aria-label], button, [role=button]'
  const MOST_TEXTS = 10_000
  /** Times, sums and running numbers go on by themselves, so they tell entries apart only where no word does. */
  const COUNT = /\\d[\\d,.:]*(?=\\s*[%/]|[가-힣])|\\d+(?:[,.:]\\d+)+|^\\d{1,2}$/g
  /** By control, and by kind where there is only one, which the page may replace. */
  const notes = new Map()
  /** By each text that only one row has. */
  const rows = new Map()
  const read = new Map()
  /** Parts in which the agent fills in fields. That changes texts around them, and rarely does more. */
  const forms = new WeakSet()
  /** The last refused control. Where words change by themselves, it gets its step after the next look. */
  let last = {}

  /** The same in all rows. Icons without a name are told apart by their place. */
  const kindOf = (control) => [control.localName, control.type, control.closest('td')?.cellIndex, control.ariaLabel ||
    control.placeholder || (!control.options && control.textContent.trim()) ||
    (/button|submit/.test(control.type) && control.value) || [...control.parentElement.children].indexOf(control)].join()

  const keyOf = (control) => (notes.has(control) ? control : kindOf(control))

  /** All that surrounds a control, but no other one of its kind. */
  const rowOf = (node, others) =>
    others.some((one) => node.parentElement.contains(one)) ? node : rowOf(node.parentElement, others)

  /** All but words begins with a space. */
  const wordsOf = (texts) => (texts.words ??= [...texts].filter((text) => text[0] !== ' '))

  function textsOf(row) {
    if (read.has(row)) return read.get(row)
    const texts = new Set()
    let isBare
    let part = row
    do {
      const walker = document.createTreeWalker(part, NodeFilter.SHOW_TEXT)
      while (texts.size < MOST_TEXTS && walker.nextNode()) {
        const { data, parentElement } = walker.currentNode
        const text = data.trim()
        if (!text || parentElement.closest(NO_TEXT)) continue
        const word = !parentElement.closest(NO_WORD) && text.replace(COUNT, '').trim()
        if (word) texts.add(word)
        if (word !== text) texts.add(' ' + text)
      }
      for (const { value, alt } of part.querySelectorAll('input, textarea, img')) texts.add(' ' + (value || alt))
      // Where nothing surrounds an entry, what stands before its control belongs to it.
      isBare ??= [...texts].every((text) => text[0] === ' ')
      part = part.previousElementSibling
    } while (isBare && part && !part.matches(CONTROLS) && !part.querySelector(CONTROLS))
    return read.set(row, texts).get(row)
  }

  /** For a control that no row tells apart: the part of the page around it. */
  function partOf(node) {
    const row = node.closest(PARTS)
    return { row: row ?? node, texts: row ? wordsOf(textsOf(row)) : [], isPart: true }
  }

  /** Whether another entry has come into the control's row. 'maybe' where no other one has left its place. */
  function isOther(control, { row, texts, isPart }) {
    const now = textsOf(row.contains(control) ? row : (control.closest(PARTS) ?? control))
    const left = texts.filter((text) => now.has(text)).length
    // In a panel words come or go, but only another entry changes them.
    const isFilling = forms.has(row) && control.matches(FIELDS) && left > texts.length / 2
    if (isPart) return !isFilling && left < texts.length && left < wordsOf(now).length && 'maybe'
    if (left > texts.length / 2 && now.has(texts[0])) return false
    const hasLeft = (text, place) => place && place !== row && !(place.isConnected && textsOf(place).has(text))
    if ([...now].some((text) => hasLeft(text, rows.get(text)))) return true
    if (texts.some((text) => !now.has(text) && textsOf(row.parentElement ?? row).has(text))) return true
    return !now.has(texts[0]) && left < wordsOf(texts).length / 2 && 'maybe'
  }

  return {
    check(control, isPressed) {
      read.clear()
      const key = keyOf(control)
      if (!notes.has(key)) return control.matches(CONTROLS)
      const answer = isOther(control, notes.get(key))
      if (answer === true || (answer && !isPressed && !(last.isSeen && last.key === key))) {
        last = answer === 'maybe' ? { key } : {}
        return true
      }
      if (isPressed || last.key !== key) last = {}
      if (control.matches(FIELDS)) forms.add(notes.get(key).row)
      return false
    },
    note() {
      read.clear()
      const controls = [...document.querySelectorAll(CONTROLS)]
      const others = controls.filter((control) => notes.has(keyOf(control)) && isOther(control, notes.get(keyOf(control))))
      last.isSeen = true
      notes.clear()
      rows.clear()
      for (const [kind, group] of Map.groupBy(controls, kindOf)) {
        // One of several that is drawn anew has been found by its own name.
        notes.set(kind, partOf(group[1] ? document.body : group[0])).set(group[0], notes.get(kind))
        if (!group[1]) continue
        const around = group.map((control, at) => rowOf(control, [group[at - 1], group[at + 1]].filter(Boolean)))
        const all = Map.groupBy(around.flatMap((row) => [...textsOf(row)]), (text) => text)
        const owns = around.map((row) => [...textsOf(row)].filter((text) => all.get(text).length === 1))
        // Where a row has no word of its own, that of another one may be a state, which the next entry has, too.
        const areNamed = owns.every((own) => wordsOf(own)[0])
        for (const [at, row] of around.entries()) {
          const texts = (areNamed ? wordsOf(owns[at]) : [...new Set([...wordsOf(owns[at]), ...owns[at]])]).slice(0, 4)
          for (const text of texts) rows.set(text, row)
          // An article of an order stands in others, too.
          notes.set(group[at], texts[0] ? { row, texts } : partOf(row.parentElement))
        }
      }
      return others
    },
  }
})()).note())()`

/** Texts are compared by their names, and web components aren't looked into. */
export const IS_OTHER =
  'function (isPressed) { return Boolean(this.closest && document.contains(this) && globalThis.__wfRows?.check(this, isPressed)) }'

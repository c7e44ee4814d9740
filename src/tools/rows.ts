export const ROWS_WORLD = 'wrenfield-rows'
/**
 * Many lists use the elements of a row again for another entry, and all rows have the same buttons. So each look notes the
 * texts that tell a control's row apart, and before a step they must still be there. Returns the controls that belong to
 * another entry than at the last look. On other people's pages it needs a world of its own: some have another `Map`.
 */
export const NOTE_ROWS = `(() => (globalThis.__wfRows ??= (() => {
  const CONTROLS = 'a, button, input, select, textarea, [role=button], [role=checkbox], [role=switch], [role=combobox]'
  const PARTS = 'tr, li, [role=row], section, article, dialog, [role=dialog], [role=alertdialog]'
  const NO_TEXT = 'a[aria-label], button, [role=button], option, script, style'
  const MOST_TEXTS = 50
  /** By control, or by kind where there is only one, which the page may replace: its row, and the row's own texts. */
  const notes = new Map()
  /** By the first of these texts. */
  const rows = new Map()
  const read = new Map()
  /** Since the last look: where each step was done, and the refused controls. */
  const used = new Map()
  const refused = new WeakSet()

  /** The same in all rows. */
  const kindOf = (control) => [control.localName, control.type, control.closest('td')?.cellIndex, control.ariaLabel ||
    control.placeholder || control.textContent.trim() || (/button|submit/.test(control.type) && control.value)].join()

  /** All that surrounds a control, but no other one of its kind. One without others belongs to a part of the page. */
  const rowOf = (node, others = []) => others.length === 0 ? node.closest(PARTS) ?? node
    : others.some((one) => node.parentElement.contains(one)) ? node : rowOf(node.parentElement, others)

  function textsOf(row) {
    if (read.has(row)) return read.get(row)
    const texts = new Set()
    const all = document.createTreeWalker(row, NodeFilter.SHOW_TEXT)
    while (texts.size < MOST_TEXTS && all.nextNode()) {
      const { data, parentElement } = all.currentNode
      if (/\\S/.test(data) && !parentElement.closest(NO_TEXT)) texts.add(data.trim())
    }
    for (const { value } of [...row.querySelectorAll('input, textarea')].slice(0, MOST_TEXTS)) if (value) texts.add('=' + value)
    return read.set(row, texts).get(row)
  }

  function isOther(control, step) {
    const { row: noted, texts } = notes.get(control) ?? notes.get(kindOf(control)) ?? { texts: [] }
    const row = noted?.contains(control) ? noted : rowOf(control)
    const gone = texts.filter((text) => !textsOf(row).has(text))
    // Totals, times and states change.
    if (gone[0] !== texts[0] || gone.length <= texts.length / 2) return false
    // So does what is typed, and what the agent has used. There, another entry is one that has left another row.
    const mayChange = texts[0][0] === '=' || [...used].some(([id, place]) => id !== step && noted.contains(place))
    const hasLeft = (text, from) => from && from !== row && !(from.isConnected && textsOf(from).has(text))
    return !mayChange || [...textsOf(row)].some((text) => hasLeft(text, rows.get(text)))
  }

  return {
    check(control, step) {
      read.clear()
      if (isOther(control, step)) return refused.add(control)
      used.set(step, control.parentElement)
    },
    note() {
      read.clear()
      const controls = [...document.querySelectorAll(CONTROLS)]
      const others = controls.filter((control) => isOther(control))
      for (const old of [notes, rows, used]) old.clear()
      for (const [kind, group] of Map.groupBy(controls, kindOf)) {
        const around = group.map((control, at) => rowOf(control, [group[at - 1], group[at + 1]].filter(Boolean)))
        const all = Map.groupBy(around.flatMap((row) => [...textsOf(row)]), (text) => text)
        for (const [at, row] of around.entries()) {
          const texts = [...textsOf(row)].filter((text) => all.get(text).length === 1).slice(0, 4)
          rows.set(texts[0], row)
          // Where texts run on by themselves, the next step would be refused as well, and so on.
          if (!refused.delete(group[at])) notes.set(group[1] ? group[at] : kind, { row, texts })
        }
      }
      return others
    },
  }
})()).note())()`

/** Texts are compared by their names, and web components aren't looked into. A step, which has an id, may ask repeatedly. */
export const IS_OTHER =
  'function (step) { return Boolean(this.closest && document.contains(this) && globalThis.__wfRows?.check(this, step)) }'

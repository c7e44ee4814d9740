/**
 * Lets the arrow keys, Home and End move the focus along a row of buttons of which one is selected, and select. Only the
 * selected one is reached with Tab.
 */
export function selectByArrows(row: HTMLElement, buttons: () => HTMLElement[]) {
  row.addEventListener('keydown', (event) => {
    const all = buttons()
    const at = all.indexOf(event.target as HTMLElement)
    if (at < 0) return
    const next = { ArrowLeft: at - 1, ArrowRight: (at + 1) % all.length, Home: 0, End: -1 }[event.key]
    if (next === undefined) return
    event.preventDefault()
    const target = all.at(next)
    target?.focus()
    target?.click()
  })
}

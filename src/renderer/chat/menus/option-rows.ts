/*
 * Builds the elements for one setting and keeps no state of its own: whether it is open comes in,
 * and clicks go out through `toggle` and `choose`. The caller has to draw the row again to show a
 * change.
 */
import type { SessionOption } from '../../../shared/app-state.js'
import { optionLabel, optionValueLabel } from '../../../shared/option-words.js'
import { el } from '../../shared/elements.js'
import { icon } from '../../shared/icons.js'

/** Draws one setting with its value and, while it `isOpen`, the values to choose from. */
export function optionRow(
  option: SessionOption,
  { isOpen, toggle, choose }: { isOpen: boolean; toggle(): void; choose(value: string): void },
): HTMLElement {
  const { current, options } = option
  const name = optionLabel(option)
  const chosen = options.find(({ value }) => value === current)
  const line = el('div', 'option')
  // A current value that isn't among the options is shown as it is, and an empty one as '기본'.
  const button = el('button', 'value', chosen ? optionValueLabel(option, chosen) : current || '기본')
  // The visible value alone wouldn't say which setting it belongs to, so the spoken name has both,
  // as in '추론 강도: 높음'.
  button.ariaLabel = `${name}: ${button.textContent}`
  button.ariaHasPopup = 'menu'
  button.ariaExpanded = String(isOpen)
  button.append(icon('chevron-down'))
  button.addEventListener('click', toggle)
  line.append(el('span', 'name', name), button)
  if (!isOpen) return line

  const list = el('div', 'values')
  list.role = 'menu'
  list.ariaLabel = name
  for (const choice of options) {
    const item = el('button', 'row')
    const mark = el('span', 'mark')
    if (choice === chosen) mark.append(icon('check'))
    item.role = 'menuitemradio'
    // Compares the option objects themselves; when no option matches the current value, none is
    // checked.
    item.ariaChecked = String(choice === chosen)
    item.title = choice.description ?? ''
    item.append(mark, optionValueLabel(option, choice))
    item.addEventListener('click', () => choose(choice.value))
    list.append(item)
  }
  line.append(list)
  return line
}

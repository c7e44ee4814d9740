// Loaded in every head before the stylesheet, so that the first frame has the right colours.
import type { ThemeState } from '../../shared/theme.js'

const apply = ({ controlsResolved }: ThemeState) => {
  document.documentElement.dataset.theme = controlsResolved
}
window.appearance.onChanged(apply)
apply(window.appearance.get())

// Synchronises all spinners of a page, so that several repaint it no more often than one.
addEventListener('animationstart', ({ animationName, target }) => {
  if (animationName !== 'turn' || !(target instanceof Element)) return
  for (const animation of target.getAnimations()) animation.startTime = 0
})

/** Longer than any double click. */
const APART_MS = 3000
let clickedAt = 0
// Many people double-click everything, and the first click may have brought another button under the pointer.
addEventListener(
  'click',
  (event) => {
    const target = event.target as Element
    // On macOS, the click that brings a window to the front doesn't reach the page. What a label passes on has its time.
    const isPassedOn = target instanceof HTMLInputElement && event.timeStamp === clickedAt
    const isAlone = isPassedOn || event.timeStamp - clickedAt > APART_MS
    clickedAt = event.timeStamp
    if (event.detail < 2 || target.closest('video, [data-each-click]')) return
    // The answer to a question takes a click of its own.
    if ((event.detail > 2 || isAlone) && !target.closest('.ask, dialog')) return
    event.preventDefault()
    event.stopImmediatePropagation()
  },
  true,
)
// Nor does the second one take the focus from where the first has put it.
addEventListener(
  'mousedown',
  (event) => event.detail > 1 && (event.target as Element).closest('button') && event.preventDefault(),
  true,
)

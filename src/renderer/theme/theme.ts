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

const isOn = ({ target }: Event, names: string) => target instanceof Element && target.closest(names)
/** Longer than any double click. */
const APART_MS = 3000
let clickedAt = 0
/** The first press of a double click may move the mouse. That begins a drag, and gives no click. */
let isDragged = false
addEventListener('dragstart', () => (isDragged = true), true)
// Many people double-click everything, and the first click may have brought another button under the pointer.
addEventListener(
  'click',
  (event) => {
    // On macOS, the click that brings a window to the front doesn't reach the page.
    const isAlone = isDragged || (navigator.userAgent.includes('Mac') && event.timeStamp - clickedAt > APART_MS)
    isDragged = false
    clickedAt = event.timeStamp
    if (event.detail < 2 || isOn(event, 'video, [data-each-click]')) return
    // The answer to a question takes a click of its own.
    if ((event.detail > 2 || isAlone) && !isOn(event, '.ask, dialog')) return
    event.preventDefault()
    event.stopImmediatePropagation()
  },
  true,
)
// Nor does the second one take the focus from where the first has put it.
addEventListener('mousedown', (event) => event.detail > 1 && isOn(event, 'button') && event.preventDefault())

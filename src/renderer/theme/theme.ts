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

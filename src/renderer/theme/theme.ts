// Loaded in every head before the stylesheet, so that the first frame has the right colours.
import type { ThemeState } from '../../shared/theme.js'

const apply = ({ controlsResolved }: ThemeState) => {
  document.documentElement.dataset.theme = controlsResolved
}
window.appearance.onChanged(apply)
apply(window.appearance.get())

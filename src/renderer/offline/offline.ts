import { PRODUCT_DOMAIN } from '../../shared/product-constants.js'
import { byId } from '../shared/elements.js'
import { placeIcons } from '../shared/icons.js'
import { retryTarget } from './retry-target.js'

// This page stands in the web app's place, without the app's bridge: it takes its colours from the system.
const dark = matchMedia('(prefers-color-scheme: dark)')
const applyTheme = () => {
  document.documentElement.dataset.theme = dark.matches ? 'dark' : 'light'
}
dark.addEventListener('change', applyTheme)
applyTheme()

// Replaces this page in the history, so that going back doesn't lead here.
const retry = () => location.replace(retryTarget(location.hash))
window.addEventListener('online', retry)
// Whoever reloads this page means the web app.
const [visit] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
if (visit?.type === 'reload') retry()

document.addEventListener('DOMContentLoaded', () => {
  placeIcons()
  byId('domain').textContent = PRODUCT_DOMAIN
  byId('retry').addEventListener('click', retry)
})

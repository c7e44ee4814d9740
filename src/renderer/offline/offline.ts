import { byId } from '../shared/elements.js'
import { placeIcons } from '../shared/icons.js'
import { retryTarget } from './retry-target.js'

// This page is shown in place of the web app and has no bridge to the app: it follows the system's colour scheme.
const dark = matchMedia('(prefers-color-scheme: dark)')
const applyTheme = () => {
  document.documentElement.dataset.theme = dark.matches ? 'dark' : 'light'
}
dark.addEventListener('change', applyTheme)
applyTheme()

// Replaces this page in the history, so that going back doesn't return here.
const retry = () => location.replace(retryTarget(location.hash))
window.addEventListener('online', retry)
// A reload of this page is meant for the web app.
const [visit] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
if (visit?.type === 'reload') retry()

document.addEventListener('DOMContentLoaded', () => {
  placeIcons()
  byId('domain').textContent = new URL(retryTarget(location.hash)).host
  byId('retry').addEventListener('click', retry)
})

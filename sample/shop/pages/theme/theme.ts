// Runs in the head, before anything is painted. The theme is a class of the same name on the root element; the key
// "theme" in the page's local storage sets it. A storage event reports a change from outside the page.
const root = document.documentElement
const system = matchMedia('(prefers-color-scheme: dark)')

function applyTheme() {
  const stored = localStorage.getItem('theme')
  const theme = stored === 'light' || stored === 'dark' ? stored : system.matches ? 'dark' : 'light'
  root.classList.toggle('light', theme === 'light')
  root.classList.toggle('dark', theme === 'dark')
}

applyTheme()
system.addEventListener('change', applyTheme)
addEventListener('storage', ({ key }) => {
  if (key === 'theme' || key === null) applyTheme()
})

const KEY = 'ade.taskRail.collapsed'

/** Remembers which folders and branches the user has collapsed, also after a restart. */
export function createCollapsedParts() {
  let keys = new Set<string>()
  try {
    const stored = JSON.parse(localStorage.getItem(KEY) ?? '[]')
    if (Array.isArray(stored)) keys = new Set(stored)
  } catch {
    // Everything starts expanded.
  }
  return {
    has: (key: string) => keys.has(key),
    toggle(key: string) {
      if (!keys.delete(key)) keys.add(key)
      try {
        localStorage.setItem(KEY, JSON.stringify([...keys]))
      } catch {
        // Without storage, it lasts as long as the page.
      }
    },
  }
}
export type CollapsedParts = ReturnType<typeof createCollapsedParts>

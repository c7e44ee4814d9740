/** The distance from the visible part at which elements are prepared. */
const MARGIN = '1500px 0px'

/** Calls back once for each element that comes near the visible part of a scrolled list. */
export function watchNearScreen(list: HTMLElement) {
  const waiting = new WeakMap<Element, () => void>()
  const observer = new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) {
        if (!isIntersecting) continue
        const callback = waiting.get(target)
        waiting.delete(target)
        observer.unobserve(target)
        callback?.()
      }
    },
    { root: list, rootMargin: MARGIN },
  )
  return (element: Element, callback: () => void) => {
    waiting.set(element, callback)
    observer.observe(element)
  }
}

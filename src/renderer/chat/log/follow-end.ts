/** Closer than this to the end, the list follows it. */
const AT_END = 40
/** A scroll that has not moved for this long has ended, also where the browser emits no `scrollend`. */
const SCROLL_PAUSE_MS = 150
/** A scroll event this soon after the reader's input is attributed to the reader. */
const READER_MS = 1_000
const UP_KEYS = new Set(['ArrowUp', 'PageUp', 'Home', 'Tab'])

/**
 * Keeps the end of a scrolled list in view while its content grows, as long as the reader is there. Elsewhere the
 * browser's scroll anchoring keeps the position that is being read.
 */
export function followEnd(list: HTMLElement) {
  let following = true
  /** The scroll position after the last automatic scroll. The scroll event that it causes was not the reader's. */
  let autoScrollTop = -1
  /** The heights of the list and its content at that time. */
  let autoScrollSize = ''
  let scrollInputAt = Number.NEGATIVE_INFINITY
  let scrolledAt = Number.NEGATIVE_INFINITY
  let retryTimer: ReturnType<typeof setTimeout> | undefined
  let isPressing = false
  let opened = false

  const isAtEnd = () => list.scrollHeight - list.scrollTop - list.clientHeight < AT_END
  const size = () => `${list.clientHeight}/${list.scrollHeight}`
  /** The reader has neither scrolled the list since the last automatic scroll, nor tried to. */
  const isUntouched = () => autoScrollTop >= 0 && !isPressing && performance.now() - scrollInputAt >= READER_MS

  function setFollowing(next: boolean) {
    following = next
    list.style.overflowAnchor = next ? 'none' : 'auto'
  }

  function scrollToEnd() {
    clearTimeout(retryTimer)
    // The welcome screen is read from its top.
    if (!following || isPressing || !list.querySelector(':scope > [data-id]')) return
    // An automatic scroll would interrupt one that has just begun, and nobody could scroll away from a fast answer.
    const pause = scrolledAt + SCROLL_PAUSE_MS - performance.now()
    if (pause > 0) {
      retryTimer = setTimeout(scrollToEnd, pause)
      return
    }
    list.scrollTop = list.scrollHeight
    autoScrollTop = list.scrollTop
    autoScrollSize = size()
  }

  // Sizes change with text, pictures, fonts and the panel's width. The observer runs before the next paint.
  const sizes = new ResizeObserver(() => {
    if (opened) setFollowing(isAtEnd())
    opened = false
    scrollToEnd()
  })
  sizes.observe(list)

  list.addEventListener('scroll', () => {
    if (list.scrollTop === autoScrollTop) return
    // The browser also scrolls when the content shrinks, and reports it a frame later. If the content has grown again by
    // then, it looks as if the reader had left the end.
    if (following && isUntouched() && size() !== autoScrollSize) return scrollToEnd()
    autoScrollTop = -1
    scrolledAt = performance.now()
    setFollowing(isAtEnd())
  })
  const noteScrollInput = (isScrollInput: boolean) => {
    if (isScrollInput) scrollInputAt = performance.now()
  }
  list.addEventListener('wheel', ({ deltaY }) => noteScrollInput(deltaY < 0), { passive: true })
  list.addEventListener('keydown', ({ key }) => noteScrollInput(UP_KEYS.has(key)))
  list.addEventListener('scrollend', () => {
    scrolledAt = Number.NEGATIVE_INFINITY
    scrollToEnd()
  })
  // Text must not move away under a selection that is being made. A press on the scroll bar emits no `pointerup`.
  list.addEventListener('pointerdown', ({ target, button }) => {
    // Nor does one that opens the context menu.
    isPressing = target !== list && button === 0
    noteScrollInput(target === list)
  })
  for (const end of ['pointerup', 'pointercancel', 'blur']) {
    window.addEventListener(end, () => {
      isPressing = false
      scrollToEnd()
    })
  }
  // What the reader opens grows downwards; its head stays where it was clicked.
  list.addEventListener('click', ({ target }) => {
    if (target instanceof Element && target.closest('summary')) opened = true
  })

  return {
    observe: (element: Element) => sizes.observe(element),
    unobserve: (element: Element) => sizes.unobserve(element),
    /**
     * Call before the content grows. Just after the reader has touched the list, the scroll listener can't tell the
     * browser's own scroll from theirs, so its position is noted here. That forces a layout.
     */
    beforeGrowth() {
      if (!following || isUntouched()) return
      if (list.scrollHeight - list.scrollTop - list.clientHeight <= 1) autoScrollTop = list.scrollTop
    },
    /** Scrolls to the end and follows it from now on. */
    toEnd() {
      setFollowing(true)
      scrollInputAt = scrolledAt = Number.NEGATIVE_INFINITY
      scrollToEnd()
    },
  }
}

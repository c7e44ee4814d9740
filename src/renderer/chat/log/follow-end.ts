/** Closer than this to the end, the reader counts as being there. */
const AT_END = 40
/** A scroll that has not moved for so long is over, also where the browser does not say so. */
const SCROLL_PAUSE_MS = 150
/** A scroll that comes this soon after the reader has asked for one is the reader's. */
const READER_MS = 1_000
const UP_KEYS = new Set(['ArrowUp', 'PageUp', 'Home', 'Tab'])

/**
 * Keeps the end of a scrolled list in view while its content grows, as long as the reader is there. Away from the end the
 * browser holds the place that is being read.
 */
export function followEnd(list: HTMLElement) {
  let following = true
  /** Where the last step to the end has led. The scroll event that it causes says nothing about the reader. */
  let ownPlace = -1
  /** The heights of the list and its content at that step. */
  let ownSize = ''
  let askedAt = Number.NEGATIVE_INFINITY
  let scrolledAt = Number.NEGATIVE_INFINITY
  let later: ReturnType<typeof setTimeout> | undefined
  let isPressing = false
  let opened = false

  const isAtEnd = () => list.scrollHeight - list.scrollTop - list.clientHeight < AT_END
  const size = () => `${list.clientHeight}/${list.scrollHeight}`
  /** The reader has neither moved the list since the last step to the end, nor asked to. */
  const isUntouched = () => ownPlace >= 0 && !isPressing && performance.now() - askedAt >= READER_MS

  function setFollowing(next: boolean) {
    following = next
    list.style.overflowAnchor = next ? 'none' : 'auto'
  }

  function keepUp() {
    clearTimeout(later)
    // The welcome screen is read from its top.
    if (!following || isPressing || !list.querySelector(':scope > [data-id]')) return
    // A step to the end would stop a scroll that has just begun, and nobody could get away from a fast answer.
    const pause = scrolledAt + SCROLL_PAUSE_MS - performance.now()
    if (pause > 0) {
      later = setTimeout(keepUp, pause)
      return
    }
    list.scrollTop = list.scrollHeight
    ownPlace = list.scrollTop
    ownSize = size()
  }

  // Sizes change with text, pictures, fonts and the panel's width; all of it is known here before the screen shows it.
  const sizes = new ResizeObserver(() => {
    if (opened) setFollowing(isAtEnd())
    opened = false
    keepUp()
  })
  sizes.observe(list)

  list.addEventListener('scroll', () => {
    if (list.scrollTop === ownPlace) return
    // The browser also scrolls when the content shrinks, and reports it a frame later. If the content has grown again by
    // then, it looks as if the reader had left the end.
    if (following && isUntouched() && size() !== ownSize) return keepUp()
    ownPlace = -1
    scrolledAt = performance.now()
    setFollowing(isAtEnd())
  })
  const noteRequest = (isScrollRequest: boolean) => {
    if (isScrollRequest) askedAt = performance.now()
  }
  list.addEventListener('wheel', ({ deltaY }) => noteRequest(deltaY < 0), { passive: true })
  list.addEventListener('keydown', ({ key }) => noteRequest(UP_KEYS.has(key)))
  list.addEventListener('scrollend', () => {
    scrolledAt = Number.NEGATIVE_INFINITY
    keepUp()
  })
  // Text must not move away under a selection that is being made. A press on the scroll bar never tells its end.
  list.addEventListener('pointerdown', ({ target, button }) => {
    // Nor does one that opens the context menu.
    isPressing = target !== list && button === 0
    noteRequest(target === list)
  })
  for (const end of ['pointerup', 'pointercancel', 'blur']) {
    window.addEventListener(end, () => {
      isPressing = false
      keepUp()
    })
  }
  // What the reader opens grows below; its head stays where it was clicked.
  list.addEventListener('click', ({ target }) => {
    if (target instanceof Element && target.closest('summary')) opened = true
  })

  return {
    observe: (element: Element) => sizes.observe(element),
    forget: (element: Element) => sizes.unobserve(element),
    /**
     * Call before the content grows. Just after the reader has touched the list, the scroll listener can't tell the
     * browser's own scroll from theirs, so its position is noted here. That forces a layout.
     */
    beforeGrowth() {
      if (!following || isUntouched()) return
      if (list.scrollHeight - list.scrollTop - list.clientHeight <= 1) ownPlace = list.scrollTop
    },
    /** Goes to the end and follows it from now on. */
    toEnd() {
      setFollowing(true)
      askedAt = scrolledAt = Number.NEGATIVE_INFINITY
      keepUp()
    },
  }
}

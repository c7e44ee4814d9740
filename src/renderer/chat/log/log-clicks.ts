import { byId, el } from '../../shared/elements.js'
import { createSaveButton } from './media-card.js'

const COPIED_MS = 1_200

async function copyCode(button: HTMLElement) {
  try {
    await navigator.clipboard.writeText(button.closest('pre')?.querySelector('code')?.textContent ?? '')
  } catch {
    return
  }
  button.textContent = '복사했어요'
  setTimeout(() => {
    button.textContent = '복사'
  }, COPIED_MS)
}

/** Moves the player itself, so that a video goes on, and puts it back when the box closes. */
function borrow(video: HTMLVideoElement, box: HTMLDialogElement) {
  const place = el('div')
  place.style.height = `${video.offsetHeight}px`
  video.replaceWith(place)
  // An answer that was drawn anew meanwhile has a player of its own.
  box.addEventListener('close', () => place.replaceWith(video), { once: true })
  return video
}

/** Shows one picture or video over everything, until a click beside it or Esc. */
function openLightbox(medium: HTMLImageElement | HTMLVideoElement, agent: Pick<typeof window.agent, 'saveMedia'>) {
  const box = byId('lightbox', HTMLDialogElement)
  const isPicture = medium instanceof HTMLImageElement
  const title = isPicture ? medium.alt : (medium.ariaLabel ?? '')
  const wasPlaying = !isPicture && !medium.paused
  const large = isPicture ? Object.assign(el('img'), { src: medium.src, alt: title }) : borrow(medium, box)
  box.replaceChildren(large, createSaveButton(agent, medium.dataset.source ?? '', title))
  box.showModal()
  if (wasPlaying) void medium.play()
}

/** Handles clicks on the links, copy buttons and pictures in answers. Delegated, since answers are redrawn often. */
export function bindLogClicks(log: HTMLElement, agent: Pick<typeof window.agent, 'openExternal' | 'saveMedia'>) {
  const box = byId('lightbox', HTMLDialogElement)
  box.addEventListener('click', ({ target }) => {
    if (target instanceof Element && !target.closest('button, video')) box.close()
  })
  box.addEventListener('close', () => box.replaceChildren())
  // This Esc closes the picture and must not stop the running turn.
  box.addEventListener('keydown', (event) => event.stopPropagation())

  const pictureAt = (target: EventTarget | null) =>
    target instanceof HTMLImageElement && target.dataset.source && target.closest('.media') ? target : null

  function onClick(event: MouseEvent) {
    if (event.button === 2) return
    const target = event.target instanceof Element ? event.target : null
    const link = target?.closest<HTMLAnchorElement>('a[href]')
    // The page itself never navigates.
    if (link) event.preventDefault()
    const button = target?.closest('button')
    // A picture in a link may have buttons of its own.
    if (link && !button) return void agent.openExternal(link.href)
    if (event.button !== 0) return
    const picture = pictureAt(target)
    if (button?.matches('.code-copy')) copyCode(button)
    else if (button?.matches('.media-larger')) {
      const video = button.closest('.media')?.querySelector('video')
      if (video) openLightbox(video, agent)
    } else if (picture) openLightbox(picture, agent)
  }
  log.addEventListener('click', onClick)
  // A click with the middle button would open a window.
  log.addEventListener('auxclick', onClick)
  log.addEventListener('keydown', (event) => {
    const picture = event.key === 'Enter' || event.key === ' ' ? pictureAt(event.target) : null
    if (!picture) return
    event.preventDefault()
    openLightbox(picture, agent)
  })
}

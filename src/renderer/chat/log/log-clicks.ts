import { toMediaUrl } from '../../../shared/media-rules.js'
import { byId, el } from '../../shared/elements.js'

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

/** Shows one picture over everything, until a click or Esc. */
function openLightbox({ alt, dataset }: HTMLImageElement) {
  const box = byId('lightbox', HTMLDialogElement)
  const picture = el('img')
  picture.alt = alt
  picture.src = toMediaUrl(dataset.source ?? '')
  box.replaceChildren(picture)
  box.showModal()
}

/** Handles clicks on the links, copy buttons and pictures in answers. Delegated, since answers are redrawn often. */
export function bindLogClicks(log: HTMLElement, agent: Pick<typeof window.agent, 'openExternal'>) {
  const box = byId('lightbox', HTMLDialogElement)
  box.addEventListener('click', () => box.close())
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
    if (link && !button) {
      agent.openExternal(link.href)
      return
    }
    if (event.button !== 0) return
    const picture = pictureAt(target)
    if (button?.matches('.code-copy')) copyCode(button)
    else if (picture) openLightbox(picture)
  }
  log.addEventListener('click', onClick)
  // A click with the middle button would open a window.
  log.addEventListener('auxclick', onClick)
  log.addEventListener('keydown', (event) => {
    const picture = event.key === 'Enter' || event.key === ' ' ? pictureAt(event.target) : null
    if (!picture) return
    event.preventDefault()
    openLightbox(picture)
  })
}

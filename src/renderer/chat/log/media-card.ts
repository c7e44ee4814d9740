import { kindOfMime, type MediaKind, mediaKind, normalizeSource, toMediaUrl } from '../../../shared/media-rules.js'
import { el } from '../../shared/elements.js'

type MediaBridge = Pick<typeof window.agent, 'allowMedia' | 'saveMedia'>

/**
 * Creates the cards for an answer's pictures, videos and sounds. They load through the app, which serves only addresses
 * that it knows; for any other the card asks first and shows the full address, since a request would disclose everything
 * in it.
 */
export function createMediaCards(agent: MediaBridge) {
  function saveButton(source: string) {
    const button = el('button', 'button ghost media-save', '내려받기')
    button.addEventListener('click', async () => {
      button.disabled = true
      const saved = await agent.saveMedia(source).catch(() => null)
      button.disabled = false
      if (saved?.ok) button.textContent = '저장했어요'
      else if (!saved?.canceled) button.textContent = saved?.error || '저장하지 못했어요'
    })
    return button
  }

  function player(kind: MediaKind, alt: string): HTMLImageElement | HTMLMediaElement {
    if (kind === 'image') {
      const image = el('img')
      image.alt = alt
      image.loading = 'lazy'
      image.tabIndex = 0
      image.role = 'button'
      image.title = '크게 보기'
      return image
    }
    const media = el(kind)
    media.controls = true
    media.preload = 'metadata'
    if (alt) media.setAttribute('aria-label', alt)
    // The player's own menu would save the file under the app's internal address.
    media.setAttribute('controlslist', 'nodownload')
    return media
  }

  function askFirst(card: HTMLElement, source: string, alt: string) {
    const isWeb = /^https?:/i.test(source)
    const text = el('div', 'gtext', isWeb ? `확인되지 않은 주소예요 · ${source}` : '파일을 열지 못했어요')
    const button = el('button', 'button ghost', isWeb ? '불러오기' : '다시 시도')
    text.title = source
    button.addEventListener('click', async () => {
      button.disabled = true
      const allowed = await agent.allowMedia(source).catch(() => null)
      if (allowed?.ok) {
        const loaded = mediaCard(source, alt, kindOfMime(allowed.mime))
        if (loaded) card.replaceWith(loaded)
        return
      }
      text.textContent = allowed?.error || '불러오지 못했어요.'
      button.disabled = false
    })
    card.className = 'media gate'
    card.replaceChildren(text, button)
  }

  /** The card of a source, or null when the source may never be shown. */
  function mediaCard(rawSource: string | null, alt: string, kindHint?: MediaKind | null): HTMLElement | null {
    const source = normalizeSource(rawSource)
    if (!source) return null
    // Signed addresses often have no file extension; most of them are pictures.
    const kind = kindHint ?? mediaKind(source) ?? 'image'
    const card = el('figure', 'media')
    const medium = player(kind, alt)
    card.dataset.source = source
    medium.dataset.source = source
    medium.dataset.kind = kind
    medium.addEventListener('error', () => askFirst(card, source, alt), { once: true })
    // While an answer grows, some cards are created that are never inserted into the page; those must not load anything.
    queueMicrotask(() => {
      if (card.isConnected) medium.src = toMediaUrl(source)
    })
    card.append(medium)
    if (kind === 'video') {
      card.classList.add('has-save')
      card.append(saveButton(source))
    }
    if (alt) card.append(el('figcaption', null, alt))
    return card
  }

  return mediaCard
}

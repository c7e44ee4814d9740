import { kindOfMime, type MediaKind, mediaKind, normalizeSource, toFreshMediaUrl } from '../../../shared/media-rules.js'
import { el } from '../../shared/elements.js'
import { whileBusy } from '../../shared/while-busy.js'

type MediaBridge = Pick<typeof window.agent, 'allowMedia' | 'saveMedia'>

const NOT_SHOWN = '여기서는 열 수 없는 형식이에요. 내려받아 열어 주세요.'
const isWebSource = (source: string) => /^https?:/i.test(source)

/** Saves a medium where the user wants it. */
export function createSaveButton(agent: Pick<MediaBridge, 'saveMedia'>, source: string, title: string) {
  const button = el('button', 'button ghost media-save', '내려받기')
  // An answer may show several pictures.
  button.ariaDescription = title
  button.addEventListener('click', async () => {
    const saved = await whileBusy(button, () => agent.saveMedia(source).catch(() => null))
    if (saved?.ok) button.textContent = '저장했어요'
    else if (!saved?.canceled) button.textContent = saved?.error || '저장하지 못했어요'
  })
  return button
}

/**
 * Creates the cards for an answer's pictures, videos and sounds. They load through the app, which serves only addresses
 * that it knows; for any other the card asks first and shows the full address, since a request would disclose everything
 * in it.
 */
export function createMediaCards(agent: MediaBridge) {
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

  /** Shows why there is no medium, with the ways on. */
  function showGate(card: HTMLElement, source: string, text: string, ...buttons: HTMLElement[]) {
    const words = el('div', 'gtext', text)
    words.title = source
    card.className = 'media gate'
    card.replaceChildren(words, ...buttons)
    return words
  }

  function askFirst(card: HTMLElement, source: string, alt: string) {
    const isWeb = isWebSource(source)
    const button = el('button', 'button ghost', isWeb ? '불러오기' : '다시 시도')
    const reason = isWeb ? `확인되지 않은 주소예요 · ${source}` : '파일을 열지 못했어요'
    // A file that can't be shown, such as a huge picture, can still be saved.
    const text = showGate(card, source, reason, button, ...(isWeb ? [] : [createSaveButton(agent, source, alt)]))
    button.addEventListener('click', async () => {
      const allowed = await whileBusy(button, () => agent.allowMedia(source).catch(() => null))
      if (allowed?.ok) {
        const showRefusal = (loaded: HTMLElement) => {
          showGate(loaded, source, NOT_SHOWN, createSaveButton(agent, source, alt))
        }
        card.replaceWith(createCard(source, alt, kindOfMime(allowed.mime), showRefusal))
        return
      }
      text.textContent = allowed?.error || '불러오지 못했어요.'
    })
  }

  /** A video or sound that has played stays where it was. */
  function offerRetry(card: HTMLElement, source: string, alt: string, kind: MediaKind, time: number) {
    const button = el('button', 'button ghost', '다시 시도')
    button.addEventListener('click', () => {
      const again = createCard(source, alt, kind)
      const media = again.querySelector<HTMLMediaElement>('video, audio')
      if (media) media.currentTime = time
      card.replaceWith(again)
    })
    showGate(card, source, kind === 'video' ? '영상이 끊겼어요' : '소리가 끊겼어요', button)
  }

  function createCard(
    source: string,
    alt: string,
    kindHint?: MediaKind | null,
    onRefused = (card: HTMLElement) => askFirst(card, source, alt),
  ): HTMLElement {
    // Signed addresses often have no file extension; most of them are pictures.
    const kind = kindHint ?? mediaKind(source) ?? 'image'
    const card = el('figure', 'media')
    const medium = player(kind, alt)
    card.dataset.source = source
    medium.dataset.source = source
    medium.dataset.kind = kind
    medium.addEventListener(
      'error',
      () => {
        const wasOpen = 'error' in medium && medium.error?.code !== MediaError.MEDIA_ERR_SRC_NOT_SUPPORTED
        if (wasOpen) offerRetry(card, source, alt, kind, medium.currentTime)
        else onRefused(card)
      },
      { once: true },
    )
    // While an answer grows, some cards are created that are never inserted into the page; those must not load anything.
    queueMicrotask(() => {
      if (card.isConnected) medium.src = toFreshMediaUrl(source)
    })
    card.append(medium)
    if (kind === 'video') card.append(el('button', 'button ghost media-larger', '크게 보기'))
    card.append(createSaveButton(agent, source, alt))
    if (alt) card.append(el('figcaption', null, alt))
    return card
  }

  /** The card of a source, or null when the source may never be shown. */
  return (rawSource: string | null, alt: string, kindHint?: MediaKind | null): HTMLElement | null => {
    const source = normalizeSource(rawSource)
    return source ? createCard(source, alt, kindHint) : null
  }
}

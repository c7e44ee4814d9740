import { mediaKind, toFreshMediaUrl } from '../../../shared/media-rules.js'
import { el } from '../../shared/elements.js'
import { icon } from '../../shared/icons.js'
import { type AttachmentState, type PendingAttachment, screenReadLabel } from './attachments.js'

/** The address of an attached picture; null for other files. */
function previewOf(attachment: PendingAttachment): string | null {
  if (attachment.kind === 'data') {
    const { mime = 'image/png', data } = attachment
    return mime.startsWith('image/') ? `data:${mime};base64,${data}` : null
  }
  return mediaKind(attachment.path) === 'image' ? toFreshMediaUrl(attachment.path) : null
}

function chip(
  picture: Element,
  name: string,
  { title, spoken = title }: { title: string; spoken?: string },
  remove: () => void,
): HTMLElement {
  const element = el('li', 'chip')
  const button = el('button', 'remove')
  button.title = title
  button.ariaLabel = spoken
  button.append(icon('close'))
  button.addEventListener('click', remove)
  element.append(picture, el('span', 'chip-name', name), button)
  element.title = name
  return element
}

/** The small picture of a file, or an icon. */
export function thumbnail(address: string | null): Element {
  if (!address) return icon('file')
  const preview = el('img')
  preview.alt = ''
  preview.src = address
  preview.addEventListener('error', () => preview.replaceWith(icon('file')))
  return preview
}

/** Draws the next message's attachments as chips that can be removed one by one. */
export function createAttachmentChips(
  box: HTMLElement,
  { remove, stopScreenRead, leave }: { remove(id: number): void; stopScreenRead(): void; leave(): void },
) {
  const chips = new Map<number, HTMLElement>()

  /** The focus moves to the next chip, or back to the message box. */
  function keepFocus(change: () => void) {
    const at = [...box.children].findIndex((one) => one.contains(document.activeElement))
    change()
    if (at < 0 || box.contains(document.activeElement)) return
    const next = box.children[Math.min(at, box.childElementCount - 1)]?.querySelector<HTMLElement>('.remove')
    if (next) next.focus()
    else leave()
  }

  return {
    draw(state: AttachmentState) {
      const ids = new Set(state.pending.map(({ id }) => id))
      for (const id of chips.keys()) if (!ids.has(id)) chips.delete(id)
      // A picture that is already shown is not loaded again.
      const files = state.pending.map((attachment) => {
        const { id, name } = attachment
        // A screen reader could not tell several buttons of one name apart.
        const removal = { title: '첨부 빼기', spoken: `첨부 빼기: ${name}` }
        const element = chips.get(id) ?? chip(thumbnail(previewOf(attachment)), name, removal, () => remove(id))
        chips.set(id, element)
        return element
      })
      const screenLabel = screenReadLabel(state)
      const removeScreen = { title: `${screenLabel} 빼기` }
      const screen = state.screenRead ? [chip(icon('eye'), screenLabel, removeScreen, stopScreenRead)] : []
      screen[0]?.classList.add('screen')
      keepFocus(() => box.replaceChildren(...screen, ...files))
      box.hidden = box.childElementCount === 0
    },
  }
}

/*
 * Builds the DOM of user messages, thoughts, tool runs and plans. Each view function sets the
 * fixed attributes of its element once and returns a `Draw` closure that reads the item again on
 * each call, so a change must be made in that same item object. Thoughts, tools and plans build
 * new content and hand it to `show`, which patches it into the old; a user message replaces its
 * children outright.
 */
import { mediaKind, toFreshMediaUrl } from '../../../shared/media-rules.js'
import { siteOf } from '../../../shared/transcript/browser-reference.js'
import { shortTitle, summarizeTools } from '../../../shared/transcript/turn-activity.js'
import type {
  AttachedFile,
  BrowserReference,
  PlanItem,
  ThoughtItem,
  ToolsItem,
  UserItem,
} from '../../../shared/transcript.js'
import { el, label } from '../../shared/elements.js'
import { icon } from '../../shared/icons.js'
import { thumbnail } from '../composer/attachment-chips.js'
import { patchNodes } from '../patch-nodes.js'
import { statusIcon } from './status-icon.js'

/** Draws the item as it is now; called again after each change. */
export type Draw = () => void

/** Replaces the content and keeps what is alike, with its focus, selection and opened parts. */
const show = (element: HTMLElement, ...content: (Node | string)[]) => {
  // The fragment turns strings into text nodes, so `patchNodes` gets nodes only. Both lists are
  // copied to arrays because `childNodes` is live and would shift while nodes move.
  const fragment = new DocumentFragment()
  fragment.append(...content)
  patchNodes(element, [...element.childNodes], [...fragment.childNodes])
}

function fileChip({ name, source, screen }: AttachedFile): HTMLElement {
  const chip = el('span', 'ufile')
  // Only an image yields an address; a file of another kind or without a source passes null to
  // `thumbnail`.
  const address = source && mediaKind(source) === 'image' ? toFreshMediaUrl(source) : null
  chip.append(screen ? icon('eye') : thumbnail(address), el('span', 'reference-name', name))
  chip.title = name
  return chip
}

function referenceLine(reference: BrowserReference, open: (reference: BrowserReference) => void): HTMLElement {
  const line = el('div', 'ufiles')
  const button = el('button', 'ufile browser-reference')
  label(button, `참조 페이지: ${reference.title} · ${siteOf(reference)}`)
  button.append(icon('eye'), el('span', 'reference-name', reference.title))
  button.addEventListener('click', () => open(reference))
  line.append(button)
  return line
}

export function userView(
  element: HTMLElement,
  item: UserItem,
  openReference: (reference: BrowserReference) => void,
): Draw {
  element.className = 'msg user'
  element.role = 'article'
  element.ariaLabel = '내 메시지'
  return () => {
    const files = el('div', 'ufiles')
    files.append(...(item.files ?? []).map(fileChip))
    // Empty text, a missing tag or an empty file list adds no element, so `files` may be built and
    // then left out.
    element.replaceChildren(
      ...(item.text ? [el('div', 'utext', item.text)] : []),
      ...(item.tag ? [el('span', 'tag', item.tag)] : []),
      ...(item.files?.length ? [files] : []),
      ...(item.browser ? [referenceLine(item.browser, openReference)] : []),
    )
  }
}

/** A block that only the reader opens and closes. */
function foldedBlock(summary: (Node | string)[], rows: HTMLElement[]): HTMLDetailsElement {
  const block = el('details')
  const head = el('summary')
  head.append(...summary)
  block.append(head, ...rows)
  return block
}

export function thoughtView(element: HTMLElement, item: ThoughtItem): Draw {
  element.className = 'thought'
  return () =>
    show(element, foldedBlock([el('span', 'muted', '생각'), icon('chevron-right')], [el('div', 'ttext', item.text)]))
}

export function toolsView(element: HTMLElement, item: ToolsItem): Draw {
  element.className = 'tools'
  return () => {
    // Counted anew in each draw: the busy mark goes in while at least one call runs and is left
    // out of the first draw after that.
    const isRunning = summarizeTools(item).running > 0
    const busy = el('span', 'busy', '작업 중…')
    busy.prepend(el('span', 'spinner'))
    const rows = item.calls.map((call) => {
      const row = el('div', 'trow')
      const name = el('span', 'tname', shortTitle(call) || '도구 실행')
      name.title = name.textContent
      row.append(statusIcon(call.status), name)
      return row
    })
    const block = foldedBlock([icon('chevron-right'), ...(isRunning ? [busy] : [])], rows)
    // `foldedBlock` always adds a summary, so this can't be null.
    const head = block.querySelector('summary')!
    head.title = '실행한 도구 보기'
    // Without a running call the head holds just an icon, so its name has to come from here.
    head.ariaLabel = isRunning ? `${head.title}, 작업 중` : head.title
    show(element, block)
  }
}

export function planView(element: HTMLElement, item: PlanItem): Draw {
  element.className = 'plan'
  return () => {
    const rows = item.entries.map(({ content, status }) => {
      // The status serves as a class too: 'completed' gives 'prow completed' and a check, while
      // one that `statusIcon` doesn't know gets a circle.
      const row = el('div', `prow ${status}`)
      row.append(statusIcon(status), el('span', null, content))
      return row
    })
    show(element, el('div', 'phead', '계획'), ...rows)
  }
}

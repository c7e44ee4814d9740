/** Elements that are replaced as a whole. */
const CARDS = '.media, .chart, .vc'

/** Cards with a state of their own: a loaded picture, a playing video, the question about an address, a video card. */
const isSameCard = (old: Element, fresh: Element): boolean =>
  old.matches('.media, .vc') &&
  fresh.matches('.media, .vc') &&
  old.getAttribute('data-source') === fresh.getAttribute('data-source')

/**
 * Replaces new cards by existing ones of the same source: a picture does not load again, and a video continues to play.
 */
export function reuseMediaCards(old: Iterable<Element>, fresh: ParentNode) {
  const cards = [...old]
  for (const card of fresh.querySelectorAll('.media')) {
    const index = cards.findIndex((one) => isSameCard(one, card))
    if (index >= 0) card.replaceWith(...cards.splice(index, 1))
  }
}

function patchAttributes(old: Element, fresh: Element) {
  for (const { name } of [...old.attributes]) if (!fresh.hasAttribute(name)) old.removeAttribute(name)
  for (const { name, value } of fresh.attributes) if (old.getAttribute(name) !== value) old.setAttribute(name, value)
}

/** Changes only the end that differs, so that a selection in the rest of the text stays. */
function patchText(old: CharacterData, fresh: string) {
  // Each reading of it copies the text.
  const { data } = old
  if (data === fresh) return
  if (fresh.startsWith(data)) {
    old.appendData(fresh.slice(data.length))
    return
  }
  let same = 0
  while (same < data.length && data[same] === fresh[same]) same += 1
  old.replaceData(same, data.length - same, fresh.slice(same))
}

function patchNode(old: ChildNode, fresh: ChildNode): ChildNode {
  if (old.isEqualNode(fresh)) return old
  if (old instanceof CharacterData && fresh instanceof CharacterData) {
    patchText(old, fresh.data)
    return old
  }
  if (old instanceof Element && fresh instanceof Element && old.nodeName === fresh.nodeName) {
    if (isSameCard(old, fresh)) return old
    if (!old.matches(CARDS) && !fresh.matches(CARDS)) {
      // By now the reader decides whether it is open.
      if (old.localName !== 'details') patchAttributes(old, fresh)
      patchNodes(old, [...old.childNodes], [...fresh.childNodes])
      return old
    }
  }
  old.before(fresh)
  if (old instanceof Element && fresh instanceof Element)
    reuseMediaCards([old, ...old.querySelectorAll('.media')], fresh)
  if (!fresh.contains(old)) old.remove()
  return fresh
}

/**
 * Replaces the last nodes of an element and keeps what is alike: selected text, focus, opened parts and loaded pictures
 * survive while an answer grows. Returns the nodes that are now in place.
 */
export function patchNodes(parent: Element, old: readonly ChildNode[], fresh: readonly ChildNode[]): ChildNode[] {
  const shown = fresh.map((node, index) => {
    const place = old[index]
    if (place) return patchNode(place, node)
    parent.append(node)
    return node
  })
  for (const node of old.slice(fresh.length)) node.remove()
  return shown
}

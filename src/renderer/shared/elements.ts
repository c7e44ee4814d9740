/** Makes an element. Text goes in as text and is never read as markup. */
export function el<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className?: string | null,
  text?: string | number | null,
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag)
  if (element instanceof HTMLButtonElement) element.type = 'button'
  if (className) element.className = className
  if (text !== undefined && text !== null) element.textContent = String(text)
  return element
}

/** An element that the page's own markup holds; `type` is what it must be. */
export function byId<Type extends HTMLElement = HTMLElement>(id: string, type?: new () => Type): Type {
  const element = document.getElementById(id)
  if (!element || (type && !(element instanceof type))) throw new Error(`#${id} is missing from the page`)
  return element as Type
}

/** Tooltip and accessible name in one: for controls whose picture alone says what they do. */
export function label(element: HTMLElement, text: string): void {
  element.title = text
  element.setAttribute('aria-label', text)
}

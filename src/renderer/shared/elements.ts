/** Creates an element. Text is inserted as text and never parsed as markup. */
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

/** Returns an element of the page's own markup; `type` is the class that it must have. */
export function byId<Type extends HTMLElement = HTMLElement>(id: string, type?: new () => Type): Type {
  const element = document.getElementById(id)
  if (!element || (type && !(element instanceof type))) throw new Error(`#${id} is missing from the page`)
  return element as Type
}

/** Sets tooltip and accessible name together: for controls that show only an icon. */
export function label(element: HTMLElement, text: string): void {
  element.title = text
  element.setAttribute('aria-label', text)
}

/** Does not touch an unchanged text, so that a screen reader does not repeat it and a selection stays. */
export function setText(element: Element, text: string): void {
  if (element.textContent !== text) element.textContent = text
}

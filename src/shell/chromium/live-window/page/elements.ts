/**
 * Creates DOM elements with class and text set as properties, so text is not parsed as markup;
 * buttons get the type "button", which keeps a click inside a form from submitting it.
 */
export function element<Name extends keyof HTMLElementTagNameMap>(name: Name, className = '', text = '') {
  const made = document.createElement(name)
  made.className = className
  made.textContent = text
  return made
}

export function button(text: string, className: string, onClick: () => void) {
  const made = element('button', className, text)
  made.type = 'button'
  made.addEventListener('click', onClick)
  return made
}

/** A button that shows a cross. */
export function closeButton(label: string, onClick: () => void) {
  const made = button('', 'button icon-only close', onClick)
  made.setAttribute('aria-label', label)
  made.title = label
  return made
}

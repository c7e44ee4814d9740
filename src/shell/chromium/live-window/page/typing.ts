import type { KeyInput, Place, ToApp } from '../protocol.js'
import { filesOf, upload } from './connection.js'
import { modifiersOf } from './pointer.js'

const LATE_PICTURES_MS = 300

const textOf = (event: KeyboardEvent) => {
  if (event.key === 'Enter') return '\r'
  if ([...event.key].length !== 1) return ''
  if (event.getModifierState('AltGraph')) return event.key
  // Alt with a letter is a shortcut; only macOS types symbols with it.
  const command = event.ctrlKey || event.metaKey || (event.altKey && /^[\x20-\x7e]$/.test(event.key))
  return command ? '' : event.key
}

const inputOf = (event: KeyboardEvent, down: boolean): KeyInput => {
  const text = textOf(event)
  const modifiers = modifiersOf(event)
  if (event.getModifierState('AltGraph')) Object.assign(modifiers, { alt: false, ctrl: false })
  const { key, code, keyCode, location, repeat } = event
  return { down, key, code, keyCode, location, repeat, text: down ? text : '', modifiers }
}

/**
 * Forwards keys, IME compositions and pasted content to the focused view. The system's input method works on an
 * invisible text field here, which is placed at the view's caret; the composition appears in the view.
 */
export function followTyping(field: HTMLTextAreaElement, sendNow: (message: ToApp) => void, onAlt: () => void) {
  /** What is typed after a paste follows its files. */
  let uploading: Promise<unknown> | null = null
  const send = (message: ToApp) => (uploading ? uploading.finally(() => sendNow(message)) : sendNow(message))
  const pressed = new Map<string, KeyInput>()
  let composing = false
  let composedAt = Number.NEGATIVE_INFINITY
  let altAlone = false

  field.addEventListener('keydown', (event) => {
    // The input method consumes the key. Enter, too, then only ends the composition.
    if (event.isComposing || event.keyCode === 229) return
    altAlone = event.key === 'Alt' && !event.repeat
    // Arrives as a paste event, with the content.
    if ((event.ctrlKey || event.metaKey) && !event.altKey && event.code === 'KeyV') return
    event.preventDefault()
    if (!composing) field.value = ''
    const input = inputOf(event, true)
    pressed.set(event.code, input)
    send({ type: 'key', input })
  })
  field.addEventListener('keyup', (event) => {
    if (event.key === 'Alt') event.preventDefault()
    if (event.key === 'Alt' && altAlone) onAlt()
    altAlone = false
    // The page must not get a keyup without its keydown.
    if (pressed.delete(event.code)) send({ type: 'key', input: inputOf(event, false) })
  })
  field.addEventListener('blur', () => {
    for (const input of pressed.values()) send({ type: 'key', input: { ...input, down: false, text: '' } })
    pressed.clear()
    altAlone = false
  })
  addEventListener('mousedown', () => {
    altAlone = false
  })

  field.addEventListener('compositionstart', () => {
    composing = true
  })
  field.addEventListener('compositionupdate', (event) => send({ type: 'compose', text: event.data }))
  field.addEventListener('compositionend', (event) => {
    composing = false
    composedAt = performance.now()
    send(event.data ? { type: 'commit', text: event.data } : { type: 'compose', text: '' })
  })
  // Text without key events: from an emoji picker, dictation or a tool.
  field.addEventListener('input', (event) => {
    const { isComposing, inputType, data } = event as InputEvent
    if (!isComposing && data && /^insert(Text|ReplacementText|FromDictation)$/.test(inputType)) {
      send({ type: 'commit', text: data })
    }
  })

  field.addEventListener('paste', async (event) => {
    event.preventDefault()
    if (!event.clipboardData) return
    const text = event.clipboardData.getData('text/plain')
    const html = event.clipboardData.getData('text/html')
    const files = upload(filesOf(event.clipboardData))
    uploading = files.finally(() => (uploading = null))
    sendNow({ type: 'paste', text, html, files: await files })
  })

  return {
    focus() {
      // A click commits the composition in the view where it began.
      if (composing) field.blur()
      field.focus({ preventScroll: true })
    },
    /** True a little longer than the composition, since delayed pictures may still show it. */
    isComposing: () => composing || performance.now() - composedAt < LATE_PICTURES_MS,
    /** Moves the text field to the view's caret, so that the IME opens its candidate window there. */
    moveTo({ x, y, height }: Place) {
      field.style.transform = `translate(${x}px, ${y}px)`
      field.style.height = `${height}px`
    },
  }
}

/**
 * Writes what a view has copied to the system's clipboard. If the browser requires a user gesture, retries at the next
 * one.
 */
export function createSystemClipboard() {
  let waiting: ClipboardItem | null = null
  const write = async () => {
    if (!waiting) return
    const item = waiting
    try {
      await navigator.clipboard.write([item])
      if (waiting === item) waiting = null
    } catch {
      // No user gesture yet: the next key or click retries.
    }
  }
  for (const type of ['pointerup', 'keyup']) addEventListener(type, () => void write(), true)

  return {
    write({ text, html, picture }: { text: string; html: string; picture: string }) {
      const parts: Record<string, Blob> = {}
      if (text) parts['text/plain'] = new Blob([text], { type: 'text/plain' })
      if (html) parts['text/html'] = new Blob([html], { type: 'text/html' })
      if (picture) {
        const bytes = Uint8Array.from(atob(picture), (sign) => sign.charCodeAt(0))
        parts['image/png'] = new Blob([bytes], { type: 'image/png' })
      }
      if (Object.keys(parts).length === 0) return
      waiting = new ClipboardItem(parts)
      void write()
    },
  }
}

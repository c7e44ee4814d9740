import type { KeyInput, Place, ToApp } from '../protocol.js'
import { upload } from './connection.js'
import { modifiersOf } from './pointer.js'

const LATE_PICTURES_MS = 300

const textOf = (event: KeyboardEvent) => {
  if (event.key === 'Enter') return '\r'
  if ([...event.key].length !== 1) return ''
  if (event.getModifierState('AltGraph')) return event.key
  // Alt with a letter is a shortcut; only macOS types signs with it.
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
 * Brings keys, composed text and the clipboard to the view that has the keyboard. The system's input method works on an
 * unseen text field here, which stands where the view's caret is; what it puts together appears in the view.
 */
export function followTyping(field: HTMLTextAreaElement, tell: (message: ToApp) => void, onAlt: () => void) {
  const pressed = new Map<string, KeyInput>()
  let composing = false
  let composedAt = Number.NEGATIVE_INFINITY
  let altAlone = false

  field.addEventListener('keydown', (event) => {
    // The key belongs to the input method: Enter, too, then only ends the word.
    if (event.isComposing || event.keyCode === 229) return
    altAlone = event.key === 'Alt' && !event.repeat
    // Comes as a paste, with what is to be pasted.
    if ((event.ctrlKey || event.metaKey) && !event.altKey && event.code === 'KeyV') return
    event.preventDefault()
    if (!composing) field.value = ''
    const input = inputOf(event, true)
    pressed.set(event.code, input)
    tell({ type: 'key', input })
  })
  field.addEventListener('keyup', (event) => {
    if (event.key === 'Alt') event.preventDefault()
    if (event.key === 'Alt' && altAlone) onAlt()
    altAlone = false
    // The page must not see the end of a press whose beginning it never saw.
    if (pressed.delete(event.code)) tell({ type: 'key', input: inputOf(event, false) })
  })
  field.addEventListener('blur', () => {
    for (const input of pressed.values()) tell({ type: 'key', input: { ...input, down: false, text: '' } })
    pressed.clear()
    altAlone = false
  })
  addEventListener('mousedown', () => {
    altAlone = false
  })

  field.addEventListener('compositionstart', () => {
    composing = true
  })
  field.addEventListener('compositionupdate', (event) => tell({ type: 'compose', text: event.data }))
  field.addEventListener('compositionend', (event) => {
    composing = false
    composedAt = performance.now()
    tell(event.data ? { type: 'commit', text: event.data } : { type: 'compose', text: '' })
  })
  // Text that comes without keys: from a list of signs, by voice, from a tool.
  field.addEventListener('input', (event) => {
    const { isComposing, inputType, data } = event as InputEvent
    if (!isComposing && data && /^insert(Text|ReplacementText|FromDictation)$/.test(inputType)) {
      tell({ type: 'commit', text: data })
    }
  })

  field.addEventListener('paste', async (event) => {
    event.preventDefault()
    if (!event.clipboardData) return
    const text = event.clipboardData.getData('text/plain')
    const html = event.clipboardData.getData('text/html')
    const files = [...event.clipboardData.files]
    tell({ type: 'paste', text, html, files: files.length > 0 ? await upload(files) : [] })
  })

  return {
    focus() {
      // A click ends the word that is being put together, where it was begun.
      if (composing) field.blur()
      field.focus({ preventScroll: true })
    },
    /** Pictures may still show text in the making. */
    isComposing: () => composing || performance.now() - composedAt < LATE_PICTURES_MS,
    /** Where the view's caret stands, so that the system shows its word list there. */
    moveTo({ x, y, height }: Place) {
      field.style.transform = `translate(${x}px, ${y}px)`
      field.style.height = `${height}px`
    },
  }
}

/** Puts what a view has copied on the system's clipboard; a browser that asks for a key press or a click gets its next one. */
export function createSystemClipboard() {
  let waiting: ClipboardItem | null = null
  const write = async () => {
    if (!waiting) return
    const item = waiting
    try {
      await navigator.clipboard.write([item])
      if (waiting === item) waiting = null
    } catch {
      // Not allowed at this moment: the next press or click tries again.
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

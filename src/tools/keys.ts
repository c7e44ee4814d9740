/** The fields that a key's `Input.dispatchKeyEvent` commands carry. */
export interface KeyFields {
  key: string
  code: string
  windowsVirtualKeyCode: number
  nativeVirtualKeyCode: number
  text?: string
  /** 2 for Ctrl, 4 for Cmd, 8 for Shift. */
  modifiers?: number
  /** What the browser does in an editor, whatever the key. */
  commands?: string[]
}

const named = (key: string, virtualKey: number): KeyFields => ({
  key,
  code: key,
  windowsVirtualKeyCode: virtualKey,
  nativeVirtualKeyCode: virtualKey,
})

/** The keys that an agent may press. */
export const KEYS = {
  Enter: { ...named('Enter', 13), text: '\r' },
  Escape: named('Escape', 27),
  Tab: named('Tab', 9),
  Backspace: named('Backspace', 8),
  ArrowUp: named('ArrowUp', 38),
  ArrowDown: named('ArrowDown', 40),
  ArrowLeft: named('ArrowLeft', 37),
  ArrowRight: named('ArrowRight', 39),
} satisfies Record<string, KeyFields>

export type KeyName = keyof typeof KEYS

export const isKeyName = (name: unknown): name is KeyName => typeof name === 'string' && Object.hasOwn(KEYS, name)

const eventsOf = (fields: KeyFields) =>
  [
    { type: fields.text ? 'keyDown' : 'rawKeyDown', ...fields },
    { type: 'keyUp', ...fields },
  ] as const

export type KeyEvent = ReturnType<typeof eventsOf>[number]

/** Editors of code mark their text only at this key. */
export const SELECT_ALL = eventsOf({ ...named('a', 65), modifiers: process.platform === 'darwin' ? 4 : 2 })

/** As Enter in an editor, but without that key, which sends the message in a chat. */
export const NEW_PARAGRAPH = eventsOf({ ...named('Process', 229), commands: ['insertParagraph'] })

/** Shift+Enter. In a chat, too, it only begins a line. */
export const LINE_BREAK = eventsOf({ ...named('Enter', 13), text: '\r', modifiers: 8 })

export const DELETE = eventsOf(named('Delete', 46))

/** The parameters of the two `Input.dispatchKeyEvent` commands that press a key. */
export const keyEvents = (name: KeyName) => eventsOf(KEYS[name])

/** Those that type a sign, or a word of up to three. What no key has comes with the code 231. */
export function signEvents(sign: string) {
  const code = sign.toUpperCase().charCodeAt(0)
  const virtualKey = /\w/.test(sign) ? code : /[,./-]/.test(sign) ? code + 144 : 231
  return eventsOf({ ...named(sign, virtualKey), code: /\d/.test(sign) ? `Digit${sign}` : '', text: sign })
}

import { refusal } from './computer-errors.js'

// biome-ignore format: a keyboard row a line
const KEY_CODES = new Map(Object.entries({
  1: 18, 2: 19, 3: 20, 4: 21, 5: 23, 6: 22, 7: 26, 8: 28, 9: 25, 0: 29,
  q: 12, w: 13, e: 14, r: 15, t: 17, y: 16, u: 32, i: 34, o: 31, p: 35,
  a: 0, s: 1, d: 2, f: 3, g: 5, h: 4, j: 38, k: 40, l: 37,
  z: 6, x: 7, c: 8, v: 9, b: 11, n: 45, m: 46,
  enter: 36, return: 36, tab: 48, space: 49, backspace: 51, escape: 53, esc: 53, delete: 117,
  home: 115, end: 119, pageup: 116, pagedown: 121, arrowleft: 123, arrowright: 124, arrowdown: 125, arrowup: 126,
  f1: 122, f2: 120, f3: 99, f4: 118, f5: 96, f6: 97, f7: 98, f8: 100, f9: 101, f10: 109, f11: 103, f12: 111,
}))

const MODIFIERS = new Map([
  ['cmd', 'command down'],
  ['command', 'command down'],
  ['meta', 'command down'],
  ['shift', 'shift down'],
  ['alt', 'option down'],
  ['option', 'option down'],
  ['ctrl', 'control down'],
  ['control', 'control down'],
])

/** Turns a chord such as "Cmd+S" into a virtual key code of macOS and the modifier words of System Events. */
export function keyChord(chord: unknown) {
  const parts = typeof chord === 'string' ? chord.split('+').map((part) => part.trim().toLowerCase()) : []
  const keyCode = KEY_CODES.get(parts.pop() ?? '')
  const modifiers = parts.flatMap((part) => MODIFIERS.get(part) ?? [])
  if (keyCode === undefined || modifiers.length < parts.length) throw refusal(`지원하지 않는 키예요: ${chord}`, 'key')
  return { keyCode, modifiers: [...new Set(modifiers)] }
}

export const canTypeWithoutClipboard = (text: unknown) => typeof text === 'string' && /^[\x20-\x7e]{0,200}$/.test(text)

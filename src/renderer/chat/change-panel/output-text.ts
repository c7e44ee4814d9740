import { el } from '../../shared/elements.js'

/** Colours, cursor movements, and the titles that programs give a terminal. */
const SEQUENCES_RE = /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[ -/]*[0-~])/g
/** A sequence that the next chunk completes, or a carriage return that may begin a Windows line break. */
const UNFINISHED_RE = /(?:\x1b(?:\[[0-?]*|\][^\x07\x1b]{0,200})?[ -/]*|\r)$/

/** Writes a command's output as plain text. A progress line replaces the one before it, as in a terminal. */
export function createOutputText(output: HTMLElement) {
  let rest = ''

  function eraseLine() {
    for (let last = output.lastChild; last; last = output.lastChild) {
      const text = last.textContent ?? ''
      const end = text.lastIndexOf('\n') + 1
      last.textContent = text.slice(0, end)
      if (end > 0) return
      last.remove()
    }
  }

  return {
    clear() {
      rest = ''
      output.replaceChildren()
    },
    write(chunk: string, style?: string) {
      const all = rest + chunk
      rest = UNFINISHED_RE.exec(all)?.[0] ?? ''
      const text = all
        .slice(0, all.length - rest.length)
        .replace(SEQUENCES_RE, '')
        .replaceAll('\r\n', '\n')
      const [first = '', ...more] = text.split(/(?<=\n)/)
      if (first.includes('\r')) eraseLine()
      const plain = [first, ...more].map((line) => line.slice(line.lastIndexOf('\r') + 1)).join('')
      if (plain) output.append(el('span', style, plain))
    },
  }
}

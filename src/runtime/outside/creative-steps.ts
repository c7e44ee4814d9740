import { readFileSync } from 'node:fs'
import { basename, dirname, resolve } from 'node:path'
import { isInsideReal, resolveReal } from '../../base/path-containment.js'
import { validateInput } from '../../product/creative/creative-input.js'
import { parseJson } from '../../shared/read-value.js'
import { lineOf } from './card-text.js'
import { readCommands } from './harmless-command.js'

/** In the agents' environment it makes the app's program run scripts, and so has to go. */
const WITHOUT_SCRIPT_MODE = ['env', '-u', 'ELECTRON_RUN_AS_NODE']

interface Creative {
  /** What will be drawn, for a person. */
  text: string
  folder: string
}

/** The creative that a command draws, if it does nothing else; `renderer` is the app's own program for that. */
export function creativeOf(command: string, cwd: string, folder: string, renderer: readonly string[]): Creative | null {
  const start = [...WITHOUT_SCRIPT_MODE, ...renderer]
  const { commands, place } = readCommands(command, cwd)
  const [words, ...more] = commands
  if (!words || more.length > 0 || !start.every((word, index) => words[index] === word)) return null
  const [input, output, ...others] = words.slice(start.length)
  if (!input || !output || others.length > 0) return null
  const file = resolve(place, input)
  const target = resolve(place, output)
  if (!isInsideReal(folder, file) || !isInsideReal(folder, target)) return null
  try {
    const { productImage, headline, body, coupon, price } = validateInput(parseJson(readFileSync(file, 'utf8')))
    const copy = [headline, body, coupon, price].filter((text) => text !== undefined)
    const photo = resolve(dirname(file), productImage)
    const lines = [lineOf('상품 사진', photo), ...copy.map((text) => lineOf('문구', text))]
    return { text: lines.join('\n'), folder: resolveReal(target) }
  } catch {
    return null
  }
}

const ADDRESS = /^https?:\/\//i
/** By option, which values an upload needs. Others could send or write another file. */
const UPLOAD_OPTIONS: Record<string, RegExp> = {
  '-X': /^PUT$/,
  '--request': /^PUT$/,
  '-H': /^(content-type|x-goog-[\w-]+):/i,
  '--header': /^(content-type|x-goog-[\w-]+):/i,
}

/** The files that a command uploads, and where to, if it does nothing else. */
export function uploadOf(command: string, cwd: string): { files: string[]; places: string[] } | null {
  const files: string[] = []
  const places: string[] = []
  const { commands, place } = readCommands(command, cwd)
  for (const [program, ...words] of commands) {
    if (program !== 'curl') return null
    for (let at = 0; at < words.length; at++) {
      const word = words[at]!
      if (/^-[fsSL]+$/.test(word)) continue
      if (ADDRESS.test(word)) {
        places.push(word)
        continue
      }
      const value = words[++at] ?? ''
      if (/^(-T|--upload-file)$/.test(word)) files.push(resolve(place, value))
      else if (!UPLOAD_OPTIONS[word]?.test(value)) return null
    }
  }
  return files.length > 0 && files.length === places.length ? { files, places } : null
}

export const isCreative = (path: string, drawn: ReadonlySet<string>) =>
  /^crm-[12]\.png$/.test(basename(path)) && drawn.has(dirname(resolveReal(path)))

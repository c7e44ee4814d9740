import { resolve } from 'node:path'
import { isInsideReal } from '../../base/path-containment.js'

/** What a shell would expand, run or write, and what isn't worth telling apart. */
const SHELL_SIGNS = /[$`\\(){}<>*?[\]#!~]/
/** PowerShell takes them for plain quotes. */
const CURLY_QUOTES = /[‘’‚‛“”„]/
const SHORT_OPTION = /^-[A-Za-z0-9]+$/

/** Programs that only print, with the short options that would make them do more. */
const READERS: Record<string, RegExp | null> = {
  cat: null,
  echo: null,
  // The others read patterns from a file, follow links, or start a program.
  grep: /[fR]/,
  head: null,
  ls: null,
  nl: null,
  pwd: null,
  rg: /[fLz]/,
  sed: /[^nE]/,
  tail: /[fF]/,
  wc: null,
}

/** Splits a line into commands and their words. Null: it holds more than plain words and quotes. */
export function wordsOf(line: string): string[][] | null {
  if (/[\r\n]/.test(line) || CURLY_QUOTES.test(line)) return null
  const commands: string[][] = [[]]
  // Other white space, such as that of a web page, is part of a word for a shell.
  const parts = /[ \t]+|(\|\||&&|[|;])|((?:'[^']*'|"[^"$`\\]*"|[^ \t'"|;&])+)/y
  let at = 0
  while (at < line.length) {
    parts.lastIndex = at
    const found = parts.exec(line)
    if (!found) return null
    at = parts.lastIndex
    const [, separator, word] = found
    if (separator) commands.push([])
    if (word === undefined) continue
    if (SHELL_SIGNS.test(word.replace(/'[^']*'|"[^"]*"/g, ''))) return null
    commands.at(-1)!.push(word.replace(/'([^']*)'|"([^"]*)"/g, '$1$2'))
  }
  return commands
}

function onlyPrints([program = '', ...values]: string[], isInside: (path: string) => boolean): boolean {
  if (!Object.hasOwn(READERS, program)) return false
  if (program === 'echo') return true
  const options = values.filter((value) => value.startsWith('-'))
  const refused = READERS[program]
  if (options.some((option) => !SHORT_OPTION.test(option) || refused?.test(option.slice(1)))) return false
  const rest = values.filter((value) => !value.startsWith('-'))
  // Its script could write files and run commands.
  if (program === 'sed' && !(options.includes('-n') && /^\d+(,\d+)?p$/.test(rest.shift() ?? ''))) return false
  return rest.every(isInside)
}

/**
 * Whether a shell command does nothing but print files of the folder. Whatever isn't plainly that counts as more: a
 * shell offers too many ways to hide a program in a harmless word.
 */
export function onlyReads(command: string, cwd: string, folder: string): boolean {
  const commands = wordsOf(command.trim())
  if (!commands || !isInsideReal(folder, cwd)) return false
  return commands.every((words) => onlyPrints(words, (path) => isInsideReal(folder, resolve(cwd, path))))
}

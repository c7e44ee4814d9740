import { statSync } from 'node:fs'
import { relative, resolve } from 'node:path'
import { isInsideReal, resolveReal } from '../../base/path-containment.js'

/**
 * Files and folders from which an agent takes settings, plugins or instructions when it starts beside them. With a file
 * HEAD the folder itself can be a git repository, whose settings name programs.
 */
const AGENT_FILES =
  /^(head|\.(claude|codex|opencode|agents|git|mcp\.json)|claude(\.local)?\.md|agents(\.override)?\.md|context\.md|opencode\.jsonc?)$/iu
/** Windows ignores dots and spaces at a name's end. */
const isAgentFile = (name: string) => AGENT_FILES.test(name.replace(/[. ]+$/, ''))

/** Whether a path is the agent's to write: in its folder, and no agent's settings. */
export const isNote = (path: string, folder: string) =>
  isInsideReal(folder, path) && !relative(resolveReal(folder), resolveReal(path)).split(/[\\/]/).some(isAgentFile)

/** What a shell would expand, run or write, and what isn't worth telling apart. zsh takes `=node` for that program. */
const SHELL_SIGNS = /[$`\\(){}<>[\]#!~]|^=[^=]/
/** PowerShell takes them for plain quotes. */
const CURLY_QUOTES = /[‘’‚‛“”„]/

/**
 * Programs that only print, with the short options that would make them do more. Only one without such options may get
 * a pattern like `*.csv`: a file's name can read as an option.
 */
const PRINTERS: Record<string, RegExp | null> = {
  // `-F` alone takes the next word, which would hide the script.
  awk: /^([^F]|F$)/,
  basename: null,
  cat: null,
  comm: null,
  cut: null,
  date: null,
  diff: null,
  dirname: null,
  du: null,
  echo: null,
  find: /exec|ok|delete|^f|L/,
  // The others read patterns from a file, follow links, or start a program.
  grep: /[fR]/,
  head: null,
  join: null,
  ls: null,
  nl: null,
  paste: null,
  printf: /^v/,
  pwd: null,
  rg: /[fLz]/,
  sed: /[^nE]/,
  sort: /[oT]/,
  tail: /[fF]/,
  tr: null,
  wc: null,
  'Get-ChildItem': null,
  'Get-Content': null,
  'Get-Location': null,
  'Select-String': null,
}
/** The scripts that only print: others could write files and run commands. */
const PRINTING: Record<string, RegExp> = { awk: /^\{ *print[ $\d,]*\}$/, sed: /^\d+(,\d+)?p$/ }
/** `printf -v` sets a variable, and for a number, also behind `\x25`, zsh calculates. Both can run commands. */
const PLAIN_FORMAT = /^(?!-v)([^%\\]|\\[\\nrt]|%[-\d.]*[bs%])*$/
/** They also write, but only where their words say. */
const WRITERS = ['>', 'cp', 'mkdir', 'mv', 'tee', 'touch', 'uniq']
/**
 * Another folder can follow `-t` without a space, and a link that `-s` makes leads elsewhere once it is moved. `-S` adds
 * an ending to a name.
 */
const LEADS_OUT = /[st]/i

/** `.*` can also stand for the folder above. */
const mayExpand = (pattern: string, program = '') => PRINTERS[program] === null && !/(^|\/)\.[^/]*[*?]/.test(pattern)

/** Splits a line into commands and their words. Null: it holds more than plain words and quotes. */
function wordsOf(text: string): string[][] | null {
  // In PowerShell a backslash only divides folders.
  const line = /^(Get|Select)-/.test(text) ? text.replaceAll('\\', '/') : text
  if (/[\r\n]/.test(line) || CURLY_QUOTES.test(line)) return null
  const commands: string[][] = [[]]
  // Other white space, such as that of a web page, is part of a word for a shell.
  const parts =
    /[ \t]+(?:2>(?:&1|\/dev\/null)(?=\s*(?:$|[|;&])))?|(\|\||&&|>>?|[|;])|((?:'[^']*'|"[^"$`\\]*"|[^ \t'"|;&>])+)/y
  let at = 0
  while (at < line.length) {
    parts.lastIndex = at
    const found = parts.exec(line)
    if (!found) return null
    at = parts.lastIndex
    const [, separator, quoted] = found
    const command = commands.at(-1)!
    // Beside a pipe `cd` has no effect, and a redirection leads to where the line begins.
    if (separator && command[0] === 'cd' && !/&&|;/.test(separator)) return null
    if (separator) commands.push(separator.startsWith('>') ? ['>'] : [])
    if (quoted === undefined) continue
    const word = quoted.replace(/'([^']*)'|"([^"]*)"/g, '$1$2')
    const bare = quoted.replace(/'[^']*'|"[^"]*"/g, '')
    if (SHELL_SIGNS.test(bare) || (/[*?]/.test(bare) && !mayExpand(word, command[0]))) return null
    command.push(word)
  }
  return commands
}

/** Whether there is a folder that can be entered. */
export function isFolder(path: string): boolean {
  try {
    return statSync(`${path}/.`).isDirectory()
  } catch {
    return false
  }
}

/**
 * The commands of a line, and where they run; none when it holds more than plain ones. Agents like to enter a folder
 * first, and to see or drop the errors. Neither changes what the rest does.
 */
export function readCommands(line: string, cwd: string) {
  const commands = wordsOf(line.trim()) ?? []
  const [program, folder = '', ...others] = commands[0] ?? []
  // `--`, `-` and `+1` lead to other folders than those of that name.
  if (program !== 'cd' || !/^[^-+]/.test(folder) || others.length > 0 || !isFolder(resolve(cwd, folder))) {
    return { commands, place: cwd }
  }
  return { commands: commands.slice(1), place: resolve(cwd, folder) }
}

function isHarmlessCommand([program = '', ...values]: string[], place: string, folder: string): boolean {
  const isWriter = WRITERS.includes(program)
  if (!isWriter && !Object.hasOwn(PRINTERS, program)) return false
  if (program === 'echo') return true
  if (program === 'printf') return PLAIN_FORMAT.test(values[values[0] === '--' ? 1 : 0] ?? '')
  if (program === '>' && values.length !== 1) return false
  const refused = isWriter ? LEADS_OUT : PRINTERS[program]
  const isOption = (value: string) => value.startsWith('-')
  const options = values.filter(isOption)
  if (options.some((option) => /[/=]|:./.test(option))) return false
  if (refused && options.some((option) => option.startsWith('--') || refused.test(option.slice(1)))) return false
  const rest = values.filter((value) => !isOption(value))
  if (PRINTING[program]?.test(rest.shift() ?? '') === false) return false
  // PowerShell takes several files in one word, and shows its environment as a drive.
  if (rest.some((word) => /^\w{2,}:(?!\/\/)/.test(word))) return false
  const paths = rest.flatMap((word) => word.split(',')).map((path) => resolve(place, path))
  return paths.every((path) => (isWriter ? isNote(path, folder) : isInsideReal(folder, path)))
}

/** Whether a shell command does nothing but look things up, wherever they are. */
export function onlyPrints(line: string): boolean {
  const { commands } = readCommands(line, '/')
  return commands.length > 0 && commands.every((words) => words[0]! in PRINTERS && isHarmlessCommand(words, '/', '/'))
}

/**
 * Whether a shell command does nothing but look things up and keep notes in the folder. Whatever isn't plainly that
 * counts as more: a shell offers too many ways to hide a program in a harmless word.
 */
export function isHarmless(line: string, cwd: string, folder: string): boolean {
  const { commands, place } = readCommands(line, cwd)
  return (
    commands.length > 0 &&
    isInsideReal(folder, place) &&
    commands.every((words) => isHarmlessCommand(words, place, folder))
  )
}

const IN_SHELL = /^\S*sh -l?c (.+)$/s
const IN_POWERSHELL = /^(?:'[^']*|"[^"]*|\S*)(?:powershell|pwsh)(?:\.exe)?['"]?(?: -\w+)* -Command (.+)$/is

/** Codex runs each command in a shell and reports the whole call. Returns the script in it, which the user knows. */
export function scriptOf(command: string): string {
  const [, word] = IN_SHELL.exec(command) ?? IN_POWERSHELL.exec(command) ?? []
  if (!word) return command
  return word.replace(
    /'([^']*)'|"((?:[^"\\]|\\.)*)"|\\(.)/gs,
    (_, single?: string, double?: string, escaped = '') =>
      single ?? double?.replace(/\\(["\\$`])/g, '$1') ?? (escaped as string),
  )
}

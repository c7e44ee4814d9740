/** Codex hands each command to a shell and tells of the whole call. What the user knows is the script in it. */
export function scriptOf(command: string): string {
  const [, word] = /^\S*sh -l?c (.+)$/s.exec(command) ?? []
  if (!word) return command
  return word.replace(
    /'([^']*)'|"((?:[^"\\]|\\.)*)"|\\(.)/gs,
    (_, single?: string, double?: string, escaped = '') =>
      single ?? double?.replace(/\\(["\\$`])/g, '$1') ?? (escaped as string),
  )
}

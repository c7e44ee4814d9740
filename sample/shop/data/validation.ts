// Validates the fields that pages and tools send.

export const isText = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.trim().length <= longest

export const isWhole = (value: unknown, least: number, most: number): value is number =>
  Number.isInteger(value) && Number(value) >= least && Number(value) <= most

export const isOneOf = <T extends string>(value: unknown, choices: readonly T[]): value is T =>
  choices.includes(value as T)

/** Keeps the fields that have a complaint; null when there is none. */
export function checkFields(complaints: Record<string, string | false>) {
  const found = Object.entries(complaints).filter((entry): entry is [string, string] => Boolean(entry[1]))
  return found.length > 0 ? Object.fromEntries(found) : null
}

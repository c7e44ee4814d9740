import { firstUnits } from './cut-text.js'

/** An object with named fields: neither null nor a list. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** The fields of a record; anything else has none. */
export const fieldsOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {})

export const textOr = <Other>(value: unknown, other: Other) => (typeof value === 'string' ? value : other)

/** True for a text with more than white space in it. */
export const isFilled = (value: unknown): value is string => textOr(value, '').trim() !== ''

export const nonEmptyOr = <Other>(value: unknown, other: Other) => textOr(value, '') || other

export const cutText = (value: unknown, longest: number) => firstUnits(textOr(value, '').trim(), longest)

/** Keeps the type of the entries where it is known. */
export function listOf<Entry>(value: Entry[] | null | undefined): Entry[]
export function listOf(value: unknown): unknown[]
export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

/** Undefined when the text isn't JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

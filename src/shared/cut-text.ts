/** The first characters as a person counts them: an emoji is one. */
export const firstCharacters = (text: string, count: number) => [...text].slice(0, count).join('')

/** Cut without splitting a surrogate pair: half of one is invalid text, which an agent may refuse. */
export const firstUnits = (text: string, count: number) => text.slice(0, count).replace(/[\ud800-\udbff]$/, '')
export const lastUnits = (text: string, count: number) =>
  text.slice(Math.max(0, text.length - count)).replace(/^[\udc00-\udfff]/, '')

/** A replacer for `JSON.stringify`: for half a surrogate pair, agents drop or refuse the whole message. */
export const wellFormed = (_key: string, value: unknown) => (typeof value === 'string' ? value.toWellFormed() : value)

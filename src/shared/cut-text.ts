/** Cut without splitting a surrogate pair: half of one is invalid text, which an agent may refuse. */
export const firstUnits = (text: string, count: number) => text.slice(0, count).replace(/[\ud800-\udbff]$/, '')
export const lastUnits = (text: string, count: number) =>
  text.slice(text.length - count).replace(/^[\udc00-\udfff]/, '')

/** The steps from an answer's words to what the synthesis model reads. */

export function guessLang(text: string) {
  if (/[\uAC00-\uD7A3]/.test(text)) return 'ko'
  return /[\u3040-\u30FF]/.test(text) ? 'ja' : 'en'
}

/** Packs whole sentences into chunks. A chunk never spans two paragraphs, and a long sentence is never cut. */
export function chunkText(text: string, maxLength: number): string[] {
  const chunks: string[] = []
  for (const paragraph of text.split(/\n\s*\n/)) {
    let chunk = ''
    for (const sentence of paragraph.trim().split(/(?<=[.!?。])\s+/)) {
      if (chunk && chunk.length + sentence.length + 1 > maxLength) {
        chunks.push(chunk)
        chunk = ''
      }
      chunk = chunk ? `${chunk} ${sentence}` : sentence
    }
    if (chunk) chunks.push(chunk)
  }
  return chunks
}

/** A chunk in the form that the model was trained on. */
export function normalize(text: string, lang: string): string {
  const plain = text
    .normalize('NFKD')
    .replace(/[\u{1F000}-\u{1FAFF}\u2600-\u27BF]+/gu, '')
    .replace(/[–—]/g, '-')
    .replace(/[“”]/g, '"')
    .replace(/[‘’`]/g, "'")
    .replace(/[_[\]|/#→←]/g, ' ')
    .replace(/@/g, ' at ')
    .replace(/[©\\*]/g, '')
    .replace(/ ([,.!?;:'])/g, '$1')
    .replace(/(["'])\1+/g, '$1')
    .replace(/\s+/g, ' ')
    .trim()
  const end = /[.!?;:,'")\]}。」』】〉》›»]$/.test(plain) ? '' : '.'
  return `<${lang}>${plain}${end}</${lang}>`
}

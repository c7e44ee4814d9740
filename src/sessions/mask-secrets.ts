import { StringDecoder } from 'node:string_decoder'

const SHAPES: [RegExp, string][] = [
  [/\b(bearer)\s+\S+/gi, '$1 ***'],
  [/(sk-ant-|sk-or-)[\w-]+/g, '$1***'],
  [/\b(sk-)[\w-]{16,}/g, '$1***'],
  // Keys of other vendors: long, and with a mix of characters that no word or path has.
  [/(?<![\w-])(?=[\w-]*[a-z])(?=[\w-]*[A-Z])(?=[\w-]*\d)[\w-]{32,}/g, '***'],
]

function asText(value: unknown): string {
  try {
    return String(value ?? '')
  } catch {
    return ''
  }
}

/** Masks text that looks like a credential, for the log. */
export const maskSecrets = (value: unknown): string =>
  SHAPES.reduce((text, [shape, mask]) => text.replace(shape, mask), asText(value))

/** Returns the API keys among the variables that the app passes to an agent. */
export const keysIn = (env: Readonly<Record<string, string>> = {}): string[] =>
  Object.entries(env).flatMap(([name, key]) => (name.endsWith('_API_KEY') && key ? [key] : []))

/** Masks known secrets first, then any text that looks like one. */
export function scrubSecrets(
  text: string,
  secrets: string | null | undefined | readonly (string | null | undefined)[],
) {
  const known = [secrets].flat().filter((secret) => typeof secret === 'string' && secret !== '') as string[]
  return maskSecrets(known.reduce((masked, secret) => masked.replaceAll(secret, '***'), text))
}

/** Longer lines are dropped: they are of no use in a log, and cutting them could split a key. */
const LONGEST_LINE = 64 * 1024

export interface MaskedLog {
  push(chunk: Uint8Array | string): void
  end(): void
}

/**
 * Splits a child's output into lines and writes them with their credentials masked. A key that arrives in two chunks is
 * joined before the masking.
 */
export function createMaskedLog(write: (text: string) => void, secrets: readonly string[] = []): MaskedLog {
  const decoder = new StringDecoder('utf8')
  let pending = ''
  let skipping = false

  const flush = (text: string) => {
    const masked = scrubSecrets(text, secrets).trimEnd()
    if (masked) write(masked)
  }

  return {
    push(chunk) {
      let text = typeof chunk === 'string' ? chunk : decoder.write(chunk)
      if (skipping) {
        const newline = text.indexOf('\n')
        if (newline < 0) return
        skipping = false
        text = text.slice(newline)
      }
      const end = text.lastIndexOf('\n') + 1
      if (end > 0) {
        const lines = pending + text.slice(0, end)
        pending = ''
        // The token is in the next line.
        if (/bearer\s{1,8}$/i.test(lines.slice(-16))) pending = lines
        else flush(lines)
      }
      pending += text.slice(end)
      if (pending.length > LONGEST_LINE) {
        pending = '(long line left out)'
        skipping = true
      }
    },
    end() {
      const rest = pending + decoder.end()
      pending = ''
      flush(rest)
    },
  }
}

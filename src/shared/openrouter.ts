/** OpenRouter's models run in the OpenCode session, where their ids start with this. */
export const OPENROUTER_PREFIX = 'openrouter/'

/** A model's id in the OpenCode session. */
export function normalizeOpenRouterSlug(text: string): string {
  const slug = text.trim()
  return !slug || slug.startsWith(OPENROUTER_PREFIX) ? slug : `${OPENROUTER_PREFIX}${slug}`
}

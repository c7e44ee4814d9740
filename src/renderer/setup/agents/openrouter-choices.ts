import { normalizeOpenRouterSlug, OPENROUTER_PREFIX } from '../../../shared/openrouter.js'

interface Models {
  ids: readonly string[]
  /** The model that OpenCode runs now, which may belong to another provider. */
  current: string | null | undefined
  defaultModel: string
  search: string
}

/**
 * The options of the model select for a search. The chosen model stays among the results, so a search never changes it.
 */
export function openRouterChoices({ ids, current, defaultModel, search }: Models) {
  const known = new Map(ids.filter((id) => id.trim()).map((id) => [normalizeOpenRouterSlug(id), id]))
  const all = [...known]
  if (current?.startsWith(OPENROUTER_PREFIX) && !known.has(current))
    all.unshift([current, current.slice(OPENROUTER_PREFIX.length)])
  const find = (wanted: Models['current']) => all.find(([value]) => value === wanted)
  const kept = find(current) ?? find(normalizeOpenRouterSlug(defaultModel))

  const query = search.trim().toLowerCase()
  const choices = all.filter(([value]) => value.toLowerCase().includes(query))
  if (kept && choices.length && !choices.includes(kept)) choices.unshift(kept)
  return { choices, chosen: kept?.[0] ?? '', total: all.length }
}

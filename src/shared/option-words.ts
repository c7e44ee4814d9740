/** The names of an agent session's settings on screen. Agents name them in English, each in its own way. */

export interface OptionChoice {
  value: string
  name?: string | null
  description?: string | null
}
export interface NamedOption {
  id?: string
  name?: string
  category?: string | null
}

const LABELS_BY_ID = new Map([
  ['fast-mode', '빠른 모드'],
  ['fast', '빠른 모드'],
  ['effort', '추론 강도'],
  ['reasoning_effort', '추론 강도'],
  ['collaboration_mode', '협업 방식'],
])
const LABELS_BY_CATEGORY = new Map([
  ['model', '모델'],
  ['thought_level', '추론 강도'],
  ['collaboration_mode', '협업 방식'],
  ['model_config', '모델 설정'],
])
const VALUE_LABELS = new Map([
  ['default', '기본'],
  ['low', '낮음'],
  ['medium', '중간'],
  ['high', '높음'],
  ['xhigh', '매우 높음'],
  ['max', '최대'],
  ['ultra', '극한'],
  ['on', '켬'],
  ['off', '끔'],
  ['plan', '계획 먼저'],
])
const EFFORT_IDS = new Set(['effort', 'reasoning_effort', 'thought_level'])

type Maybe<Value> = Value | null | undefined

/** The id is checked first: fast mode would otherwise look like any other setting of the model. */
export const optionLabel = (option: Maybe<NamedOption>): string =>
  LABELS_BY_ID.get(String(option?.id)) ||
  LABELS_BY_CATEGORY.get(String(option?.category)) ||
  option?.name ||
  option?.id ||
  ''

export function optionValueLabel(option: Maybe<NamedOption>, choice: Maybe<OptionChoice>): string {
  if (!choice) return ''
  if (option?.category === 'model') return shortModelName(choice.name || choice.value)
  return VALUE_LABELS.get(String(choice.value)) || choice.name || choice.value || ''
}

/** A model's name without the remark in brackets at its end. */
export const shortModelName = (name: unknown): string =>
  typeof name === 'string' ? name.replace(/\s*\([^()]*\)\s*$/, '').trim() : ''

/** "claude-opus-5-5" as "Opus 5.5"; other ids stay as they are. */
function readableModelId(id: string): string {
  const [, family, major, minor] = /^claude-([a-z]+)-(\d+)(?:-(\d{1,2})(?!\d))?/i.exec(id) ?? []
  if (!family) return id
  return `${family.charAt(0).toUpperCase()}${family.slice(1)} ${major}${minor ? `.${minor}` : ''}`
}

/** The model that really runs: a "default" entry names it in its description. */
export function headerModelName(vendor: string, model: Maybe<OptionChoice>): string {
  if (!model) return ''
  let name = shortModelName(model.name || model.value)
  const resolved = model.description?.trim() ?? ''
  const isDefault = model.value === 'default' || /^(?:default|기본)(?![\p{L}\p{N}_])/iu.test(name)
  if (isDefault && /^[a-z\d][a-z\d.-]*$/i.test(resolved)) name = readableModelId(resolved)
  if (vendor === 'claude') return /^claude(?![\p{L}\p{N}_])/iu.test(name) ? name : `Claude ${name}`
  return name.slice(name.lastIndexOf('/') + 1).trim() || name
}

export const isEffortOption = (option: Maybe<NamedOption>): boolean =>
  option?.category === 'thought_level' || EFFORT_IDS.has(String(option?.id))

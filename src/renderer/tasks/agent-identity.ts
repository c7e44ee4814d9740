import { isVendorId } from '../../shared/sessions.js'
import { vendorLabel } from '../shared/vendor-label.js'

/** The agent and model that worked on a task, as its badge names them. */
export interface AgentIdentity {
  /** Selects the badge's colours. */
  family: string
  label: string
  model: string
  title: string
}

const FAMILIES: [family: string, label: string, pattern: RegExp][] = [
  ['deepseek', 'DeepSeek', /^deepseek([-.\s]|$)/],
  ['claude', 'Claude', /^(claude|sonnet|opus|haiku)([-.\s]|$)/],
  ['codex', 'OpenAI', /^(gpt|codex|o[1-9])([-.\s]|$)/],
  ['gemini', 'Gemini', /^gemini([-.\s]|$)/],
  ['kimi', 'Kimi', /^kimi([-.\s]|$)/],
  ['glm', 'GLM', /^glm([-.\s]|$)/],
  ['qwen', 'Qwen', /^qwen([-.\s\d]|$)/],
  ['minimax', 'MiniMax', /^minimax([-.\s]|$)/],
]
const MODEL_WORDS: Record<string, string> = { inherit: '상위 모델 사용', default: '기본 모델' }
const UNKNOWN = '모델 미확인'

/** Names an agent by its model, which says more than the program that ran it. */
export function agentIdentity(record: { vendor?: unknown; model?: unknown }): AgentIdentity {
  const vendor = isVendorId(record.vendor) || record.vendor === 'openrouter' ? record.vendor : null
  const program = vendor && vendorLabel(vendor)
  const named = typeof record.model === 'string' ? record.model.trim() : ''
  // A relay puts its provider before the model's own name.
  const id = named.slice(named.lastIndexOf('/') + 1).toLowerCase()
  const [family, familyLabel] = FAMILIES.find(([, , pattern]) => pattern.test(id)) ?? []
  const model = MODEL_WORDS[named] ?? (named || UNKNOWN)
  return {
    family: family ?? vendor ?? 'unknown',
    label: (family === 'codex' && vendor === 'codex' ? program : familyLabel) ?? program ?? UNKNOWN,
    model,
    title: [program && `실행 도구: ${program}`, named && `모델: ${model}`].filter(Boolean).join(' · '),
  }
}

/*
 * Turns the app state into plain row data for the model picker, without touching the page. A
 * vendor's list runs from its accounts to its models, or one row in their place, and for OpenCode
 * ends with the OpenRouter models. Settings are selected separately, and the search test decides
 * row by row what stays visible. Nothing is stored here, so the result depends only on the
 * arguments.
 */
import { statusLabel, windows } from '../../../shared/account-usage.js'
import type { AppState, SessionOption } from '../../../shared/app-state.js'
import { normalizeOpenRouterSlug, OPENROUTER_PREFIX } from '../../../shared/openrouter.js'
import type { VendorId } from '../../../shared/sessions.js'
import { accountInfo } from '../../shared/account-info.js'
import { vendorLabel } from '../../shared/vendor-label.js'

/**
 * `kind` decides which fields a row has and what a click on it does. Headings and hints can't be
 * clicked.
 */
export type PickerRow =
  | { kind: 'heading'; text: string }
  | { kind: 'hint'; text: string }
  | { kind: 'switch'; text: string }
  | { kind: 'account'; id: string; name: string; details: string; isChosen: boolean }
  | { kind: 'model'; value: string; name: string; details: string; isChosen: boolean }

/** The agents with a tab in the picker. */
export const pickerVendors = ({ quorlix }: AppState): VendorId[] => [
  'claude',
  'codex',
  'opencode',
  ...(quorlix.supported ? (['quorlix'] as const) : []),
]

/**
 * While an account change is pending, two accounts are marked: the one still working and the one
 * that takes over. With active 'a' and selected 'b', 'a' is chosen and reads '현재 작업 중', and 'b'
 * reads '현재 작업 후 전환'.
 */
function accountRows(state: AppState, vendor: VendorId): PickerRow[] {
  const { accounts, activeId, pending } = accountInfo(state, vendor)
  // A pending change without a selected account falls back to the active one.
  const nextId = pending && (pending.selectedId ?? activeId)
  // During a pending change the check mark stays with the account that the running work uses.
  const usedId = pending ? pending.activeId : activeId
  return accounts.map(({ id, label }) => {
    const usage = state.accountUsage[vendor as keyof typeof state.accountUsage]?.[id]
    const limits = windows(usage).map((window) => `${window.label} ${window.percent}% 사용`)
    const change = pending && (id === nextId ? '현재 작업 후 전환' : id === usedId && '현재 작업 중')
    // The status label fills in only when there are no usage windows, so each account says
    // something about its usage.
    const details = [change, limits.join(' · ') || statusLabel(usage)].filter(Boolean).join(' · ')
    return { kind: 'account', id, name: label, details, isChosen: id === usedId }
  })
}

/** OpenRouter models run in OpenCode sessions; the page never sees their key. */
function openRouterMenuRows({ openrouter, models }: AppState): PickerRow[] {
  const { accounts, activeId, verified, defaultModel } = openrouter
  const heading: PickerRow = { kind: 'heading', text: 'OpenRouter 모델' }
  const current = models.opencode?.current
  // Maps the normalized id to the name shown. A Map keeps the order of insertion, so the rows
  // follow the verified list.
  const names = new Map<string, string>()
  // Models are offered only if the active account really is among the accounts; a leftover id
  // gives the hint instead.
  if (accounts.some(({ id }) => id === activeId)) {
    for (const name of verified.map((model) => model.trim()).filter(Boolean)) {
      const id = normalizeOpenRouterSlug(name)
      // The first spelling wins: after 'kimi/k3', the name 'openrouter/kimi/k3' leads to the same
      // id and is skipped.
      if (!names.has(id)) names.set(id, name)
    }
    // The model in use is listed even if it isn't verified, or no row would carry the check mark.
    if (current?.startsWith(OPENROUTER_PREFIX) && !names.has(current)) {
      names.set(current, current.slice(OPENROUTER_PREFIX.length))
    }
  }
  if (names.size === 0) return [heading, { kind: 'hint', text: 'OpenRouter 키를 설정해 주세요' }]
  // Normalized like the ids above, so a default written without the prefix still finds its row.
  const usual = normalizeOpenRouterSlug(defaultModel)
  const rows = [...names].map(
    ([value, name]): PickerRow => ({
      kind: 'model',
      value,
      name: value === usual ? `${name} · 기본값` : name,
      details: '',
      isChosen: value === current,
    }),
  )
  return [heading, ...rows]
}

/** The accounts and models of one vendor. */
export function vendorMenuRows(state: AppState, vendor: VendorId): PickerRow[] {
  const accounts = accountRows(state, vendor)
  // A vendor without a model list yet counts as having no options and no current model.
  const { current = null, options = [] } = state.models[vendor] ?? {}
  const models = options.map(
    ({ value, name, description }): PickerRow => ({
      kind: 'model',
      value,
      name: name || value,
      details: description ?? '',
      isChosen: value === current,
    }),
  )
  // Stands in for an empty model list. The agent in use can only wait for its models, while
  // another one can be switched to without naming a model.
  const noModels: PickerRow =
    vendor === state.vendor
      ? { kind: 'hint', text: '모델 목록을 아직 못 받았어요' }
      : { kind: 'switch', text: `${vendorLabel(vendor)}로 전환` }
  // The '모델' heading appears only when accounts stand above the models; alone, the models need no
  // heading.
  return [
    ...(accounts.length ? [{ kind: 'heading', text: '계정' } as const, ...accounts] : []),
    ...(accounts.length && models.length ? [{ kind: 'heading', text: '모델' } as const] : []),
    ...(models.length ? models : [noModels]),
    ...(vendor === 'opencode' ? openRouterMenuRows(state) : []),
  ]
}

/** The other settings of the agent in use that have more than one value. */
export const pickerOptionRows = (state: AppState, vendor: VendorId): SessionOption[] =>
  vendor === state.vendor
    ? (state.sessionOptions[vendor] ?? []).filter(({ id, options }) => id !== 'model' && options.length > 1)
    : []

/** Whether a row stays while the user searches. Only models are searched. */
export function matchesSearch(row: PickerRow, query: string): boolean {
  // A query of spaces counts as empty and hides nothing.
  const wanted = query.trim().toLowerCase()
  if (row.kind !== 'model' || !wanted) return true
  return [row.name, row.details, row.value].some((text) => text.toLowerCase().includes(wanted))
}

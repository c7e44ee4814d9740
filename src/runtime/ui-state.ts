import { join } from 'node:path'
import { keepDamagedFile, readJsonFile, writeFileAtomically } from '../base/atomic-file.js'
import { fileIdentity } from '../base/change-file.js'
import { fieldsOf, isRecord, listOf, nonEmptyOr, textOr } from '../shared/read-value.js'
import { THEME_PREFERENCES, type ThemePreference, type ThemePreferences } from '../shared/theme.js'

export const PANEL_MIN = 320
export const PANEL_DEFAULT = 400
export const TASK_RAIL_MIN = 200
export const TASK_RAIL_DEFAULT = 256
export const TASK_RAIL_MAX = 360
const PIN_ORDER_MAX = 500
const DEFAULT_THEMES: ThemePreferences = { controls: 'system', wrenfield: 'light' }

/** Converts a value of a hand-edited file: texts, booleans and null count as numbers. */
function toNumber(value: unknown) {
  const number = ['number', 'string', 'boolean'].includes(typeof value) || value === null ? Number(value) : Number.NaN
  return Number.isFinite(number) ? number : null
}

/** Limits the panel width. An upper bound below the minimum is ignored. */
export function clampPanelWidth(width: unknown, max?: number) {
  const upper = max !== undefined && Number.isFinite(max) && max >= PANEL_MIN ? max : Number.POSITIVE_INFINITY
  return Math.round(Math.min(upper, Math.max(PANEL_MIN, toNumber(width) ?? PANEL_DEFAULT)))
}

/** Limits the task rail width. A window's own upper bound may be larger than the one for stored widths. */
export function clampTaskRailWidth(width: unknown, max?: number) {
  const upper = max !== undefined && Number.isFinite(max) ? Math.max(TASK_RAIL_MIN, max) : TASK_RAIL_MAX
  return Math.round(Math.min(upper, Math.max(TASK_RAIL_MIN, toNumber(width) ?? TASK_RAIL_DEFAULT)))
}

const textsOf = (ids: unknown) => [...new Set(listOf(ids).flatMap((id) => nonEmptyOr(id, [])))]
const normalizePinOrder = (ids: unknown) => textsOf(ids).slice(0, PIN_ORDER_MAX)

const isPreference = (value: unknown): value is ThemePreference => THEME_PREFERENCES.some((theme) => theme === value)

/** Stores the user's window layout and app-wide settings in ui.json. */
export function makeUiState(userDataDir: string, { warn = console.warn as (text: string) => void } = {}) {
  const path = join(userDataDir, 'ui.json')
  let pinOrder: { file: string | null; ids: string[] } | null = null

  let warned = false

  /** The stored record; null when the file's content is invalid. */
  const readRecord = (): Record<string, unknown> | null => {
    const file = readJsonFile(path)
    if (file.state === 'missing') return {}
    if (file.state === 'read' && isRecord(file.value)) return file.value
    if (!warned) warn(`[ui] 화면 설정을 읽지 못해 기본 설정으로 시작해요. 원래 파일은 남겨 둘게요: ${path}`)
    warned = true
    return null
  }
  const read = () => readRecord() ?? {}

  const write = (field: string, value: unknown) => {
    const record = readRecord()
    if (!record) keepDamagedFile(path)
    writeFileAtomically(path, `${JSON.stringify({ ...record, [field]: value })}\n`)
  }

  const themes = (): ThemePreferences => {
    const stored = read().themes
    const { controls, wrenfield } = fieldsOf(stored)
    return {
      controls: isPreference(controls) ? controls : DEFAULT_THEMES.controls,
      wrenfield: isPreference(wrenfield) ? wrenfield : DEFAULT_THEMES.wrenfield,
    }
  }

  return {
    read,
    themes,
    setTheme(target: unknown, value: unknown) {
      if (typeof target !== 'string' || !Object.hasOwn(DEFAULT_THEMES, target) || !isPreference(value)) {
        throw new Error('화면과 테마를 다시 선택해 주세요.')
      }
      write('themes', { ...themes(), [target]: value })
    },
    panelWidth: () => clampPanelWidth(read().panelWidth),
    setPanelWidth: (width: number) => write('panelWidth', clampPanelWidth(width)),
    taskRailOpen: () => read().taskRailOpen !== false,
    setTaskRailOpen: (open: boolean) => write('taskRailOpen', Boolean(open)),
    taskRailWidth: () => clampTaskRailWidth(read().taskRailWidth),
    setTaskRailWidth: (width: number) => write('taskRailWidth', clampTaskRailWidth(width)),
    /** Read for every build of the task list, so it is cached until the file changes. */
    pinOrder(): string[] {
      const file = fileIdentity(path)
      if (pinOrder?.file !== file) pinOrder = { file, ids: normalizePinOrder(read().pinOrder) }
      return [...pinOrder.ids]
    },
    setPinOrder(ids: unknown): string[] {
      const order = normalizePinOrder(ids)
      write('pinOrder', order)
      return order
    },
    autoReview: () => read().autoReview !== false,
    setAutoReview: (enabled: boolean) => write('autoReview', Boolean(enabled)),
    workInboxNotify: () => read().workInboxNotify !== false,
    setWorkInboxNotify: (enabled: boolean) => write('workInboxNotify', Boolean(enabled)),
    /** The members who have signed out of the web app on this computer. */
    signedOut: () => textsOf(read().signedOut),
    setSignedOut: (memberIds: string[]) => write('signedOut', textsOf(memberIds)),
    browserScope: () => textOr(read().browserScope, null),
    setBrowserScope: (scope: string | null) => write('browserScope', scope),
  }
}

export type UiState = ReturnType<typeof makeUiState>

import type { AccountVendor, OpencodeState, UsageRecord } from './accounts.js'
import type { AppState } from './app-state.js'
import { shortClockTime } from './clock-time.js'
import { onDemand } from './on-demand.js'
import { VENDORS } from './sessions.js'

/** Formats and orders the usage that vendors report. Missing values are never drawn as 0 %. */

/** For these vendors the narrow usage bar shows one limit. */
const BAR_LIMIT: Partial<Record<AccountVendor, string>> = { claude: '주간', opencode: '월간' }
const CHECKING = '사용량 확인 중…'
const UNKNOWN = '사용량 조회 불가'

export type UsageTone = 'ok' | 'warn' | 'danger'
export interface UsageRow {
  label: string
  percent: number
  /** Seconds since the epoch. */
  resetsAt: number | null
}
interface UsageItem<Row> {
  vendor: AccountVendor
  id: string
  label: string
  /** Shown when there are no rows. */
  status: string
  /** 0: the account in use now; 3: the least related one. */
  rank: 0 | 1 | 2 | 3
  rows: Row[]
}
export type StatusBarItem = UsageItem<UsageRow>
export interface RailUsageItem extends UsageItem<UsageRow & { remaining: number }> {
  key: string
  /** Of the tightest limit; null when none is known. */
  remaining: number | null
  current: boolean
}
/** The part of the app state that the lists read. */
export type UsageSource = Pick<AppState, 'vendor'> & {
  accountUsage?: Partial<AppState['accountUsage']>
  agentAccounts?: AppState['agentAccounts']
  opencode?: Pick<OpencodeState, 'accounts' | 'activeId'>
}

const between = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value))

export function durationLabel(minutes: number | null | undefined): string {
  if (minutes === 300) return '5시간'
  if (minutes === 10_080) return '주간'
  if (minutes === 43_200) return '월간'
  if (!minutes || !Number.isFinite(minutes) || minutes < 0) return '사용량'
  if (minutes % 1440 === 0) return `${minutes / 1440}일`
  if (minutes % 60 === 0) return `${minutes / 60}시간`
  return `${minutes}분`
}

/** The limits of one account that can be shown. */
export function windows(record: UsageRecord | null | undefined): UsageRow[] {
  if (record?.status !== 'ok' || !Array.isArray(record.windows)) return []
  return record.windows
    .filter(({ usedPercent }) => Number.isFinite(usedPercent) && usedPercent >= 0 && usedPercent <= 100)
    .map(({ limitName, durationMinutes, usedPercent, resetsAt }) => ({
      label: limitName
        ? durationMinutes
          ? `${limitName} · ${durationLabel(durationMinutes)}`
          : limitName
        : durationLabel(durationMinutes),
      percent: usedPercent,
      resetsAt: resetsAt && Number.isFinite(resetsAt) && resetsAt > 0 ? resetsAt : null,
    }))
}

/** The reason why there are no rows; empty when there are. */
export function statusLabel(record: UsageRecord | null | undefined): string {
  if (record?.status === 'loading') return CHECKING
  if (record?.status === 'login-required') return '로그인 후 사용량을 확인해요'
  return windows(record).length ? '' : UNKNOWN
}

const seoulParts = onDemand(
  () =>
    new Intl.DateTimeFormat('en-US', {
      timeZone: 'Asia/Seoul',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: '2-digit',
      hourCycle: 'h23',
    }),
)
function inSeoul(time: number) {
  const parts = Object.fromEntries(
    seoulParts()
      .formatToParts(time)
      .map(({ type, value }) => [type, value]),
  )
  return { day: `${parts.month}/${parts.day}`, time: shortClockTime(Number(parts.hour), Number(parts.minute)) }
}

/** When a limit starts again, for example "11/2 오전 9:00 리셋 (3일 남음)", whatever the computer's time zone. */
export function resetLabel(resetsAt: number | null | undefined, now: number = Date.now()): string {
  const seconds = (resetsAt ?? 0) - now / 1000
  if (!resetsAt || !(seconds > 0)) return ''
  const reset = inSeoul(resetsAt * 1000)
  const day = reset.day === inSeoul(now).day ? '' : `${reset.day} `
  const left = seconds >= 86_400 ? `${Math.ceil(seconds / 86_400)}일 남음` : `${Math.ceil(seconds / 3600)}시간 남음`
  return `${day}${reset.time} 리셋 (${left})`
}

/** The time until a limit resets; empty when that is unknown or has passed. */
export function remainLabel(resetsAt: number | null | undefined, now: number = Date.now()): string {
  const left = resetsAt ? Math.floor((resetsAt * 1000 - now) / 60_000) : 0
  if (!(left > 0)) return ''
  const days = Math.floor(left / 1440)
  const hours = Math.floor((left % 1440) / 60)
  const minutes = left % 60
  const parts = days ? [`${days}일`, hours && `${hours}시간`] : [hours && `${hours}시간`, minutes && `${minutes}분`]
  return parts.filter(Boolean).join(' ')
}

export function tone(usedPercent: number): UsageTone {
  if (usedPercent >= 80) return 'danger'
  return usedPercent >= 50 ? 'warn' : 'ok'
}

export function usedPercent(remaining: number | null | undefined): number | null {
  return remaining === null || remaining === undefined ? null : Math.round(between(100 - remaining, 0, 100))
}

/** All accounts with something to show, the one in use first. */
function accounts(state: UsageSource): StatusBarItem[] {
  const lists: [AccountVendor, { accounts?: { id: string; label?: string }[]; activeId: string | null } | undefined][] =
    [
      ['claude', { accounts: [{ id: 'default' }], activeId: 'default' }],
      ['codex', state.agentAccounts?.codex],
      ['opencode', state.opencode],
    ]
  return lists
    .flatMap(([vendor, list]) =>
      (list?.accounts ?? []).map(({ id, label }, _index, all): StatusBarItem => {
        const record = state.accountUsage?.[vendor]?.[id]
        const rank = (state.vendor === vendor ? 0 : 2) + (list?.activeId === id ? 0 : 1)
        return {
          vendor,
          id,
          label: all.length > 1 && label ? `${VENDORS[vendor].label} · ${label}` : VENDORS[vendor].label,
          status: record ? statusLabel(record) : CHECKING,
          rank: rank as StatusBarItem['rank'],
          rows: windows(record),
        }
      }),
    )
    .sort((one, other) => one.rank - other.rank)
}

/** The accounts in the chat panel's usage bar. */
export function statusBarItems(state: UsageSource): StatusBarItem[] {
  return accounts(state)
    .map((item) => {
      const only = BAR_LIMIT[item.vendor]
      return only ? { ...item, rows: item.rows.filter(({ label }) => label === only) } : item
    })
    .filter(({ rows, rank }) => rows.length > 0 || rank === 0)
}

/** The accounts in the task rail, each with all its limits. */
export function railItems(state: UsageSource): RailUsageItem[] {
  return accounts(state)
    .filter(({ rows, rank }) => rows.length > 0 || rank === 0)
    .map((item) => {
      const rows = item.rows.map((row) => ({ ...row, remaining: between(100 - row.percent, 0, 100) }))
      return {
        ...item,
        key: `${item.vendor}:${item.id}`,
        rows,
        remaining: rows.length ? Math.min(...rows.map(({ remaining }) => remaining)) : null,
        current: item.rank === 0,
      }
    })
}

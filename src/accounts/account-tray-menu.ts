import { resetLabel, statusLabel, windows } from '../shared/account-usage.js'
import type {
  AccountUsage,
  AccountVendor,
  AgentAccountList,
  AgentAccountsState,
  PendingAccountChange,
  UsageRecord,
} from '../shared/accounts.js'
import { dayLabel, shortClockTime } from '../shared/clock-time.js'
import { VENDORS } from '../shared/sessions.js'
import type { MenuItem } from '../shell/shell.js'
import { DEFAULT_ACCOUNT } from './agent-accounts.js'

const VENDOR_ORDER = ['opencode', 'claude', 'codex'] as const
const INDENT = '    '
const LONGEST_TEXT = 100

export interface TrayState {
  opencode: AgentAccountList
  agentAccounts: AgentAccountsState
  accountUsage: AccountUsage
  /** The pending changes of all open tasks. */
  accountChangePending: PendingAccountChange[]
}

export interface TrayActions {
  activate(vendor: AccountVendor, id: string): void
  refresh(): unknown
  open(): void
}

/** Returns a single line as it was typed: a single "&" would mark a shortcut key on Windows. */
const menuText = (text: string) =>
  (text || '계정')
    .replace(/[\r\n\t]/g, ' ')
    .slice(0, LONGEST_TEXT)
    .replaceAll('&', '&&')

const line = (label: string): MenuItem => ({ label, enabled: false })
const momentLabel = (time: Date) => `${dayLabel(time)} ${shortClockTime(time.getHours(), time.getMinutes())}`

function usageLines(record: UsageRecord | undefined, refreshing: boolean): MenuItem[] {
  const texts = windows(record).map(({ label, percent, resetsAt }) =>
    [`${menuText(label)}: ${percent}% 사용됨`, resetLabel(resetsAt)].filter(Boolean).join(' · '),
  )
  if (!texts.length) texts.push(refreshing && !record ? '사용량 확인 중…' : statusLabel(record))
  if (record) texts.push(`확인: ${momentLabel(new Date(record.checkedAt))}`)
  return texts.map((text) => line(INDENT + text))
}

/** The tray's menu: every vendor's accounts with their usage. */
export function accountTrayTemplate(
  state: TrayState & { usageRefreshing: boolean },
  { activate, refresh, open }: TrayActions,
): MenuItem[] {
  const { usageRefreshing } = state

  function accountLines(vendor: AccountVendor): MenuItem[] {
    const usageOf = (id: string) => usageLines(state.accountUsage[vendor][id], usageRefreshing)
    if (vendor === 'claude') return [line('이 컴퓨터의 Claude 로그인'), ...usageOf(DEFAULT_ACCOUNT)]
    const { accounts, activeId, unsupported } = vendor === 'codex' ? state.agentAccounts.codex : state.opencode
    if (!accounts.length) return [line(unsupported ? '계정 전환 및 사용량 조회 불가' : '등록된 계정이 없어요')]
    return accounts.flatMap(({ id, label }) => [
      { label: menuText(label), type: 'checkbox', checked: id === activeId, click: () => activate(vendor, id) },
      ...usageOf(id),
    ])
  }

  const isPending = (vendor: AccountVendor) => state.accountChangePending.some((change) => change.vendor === vendor)
  return [
    ...VENDOR_ORDER.flatMap((vendor): MenuItem[] => [
      line(VENDORS[vendor].label),
      ...(isPending(vendor) ? [line('현재 작업을 마친 뒤 선택한 계정이 적용돼요')] : []),
      ...accountLines(vendor),
      { type: 'separator' },
    ]),
    ...(usageRefreshing ? [line('사용량 확인 중… 다시 열면 최신값이 보여요')] : []),
    { label: '사용량 새로고침', enabled: !usageRefreshing, click: () => void refresh() },
    { label: '계정 설정 열기', click: open },
  ]
}

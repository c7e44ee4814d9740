import type { AccountEntry } from '../../../shared/accounts.js'
import { changeDetector } from '../../../shared/change-detector.js'
import { answerOf } from '../../shared/answer-of.js'
import { el } from '../../shared/elements.js'
import { busyButton, button, field, group, messageLine, redraw } from '../controls.js'

type KeyAction = Parameters<typeof window.setup.opencodeSave>[0]
type SaveAnswer = { ok: true; warning?: string } | { ok: false; error?: string }

export const keyPageButton = (url: string) => button('키 발급 페이지 열기', '', () => window.setup.openExternal(url))

export const accountsText = (count: number, active?: AccountEntry) =>
  `등록된 계정 ${count}개${active ? ` · 지금 "${active.label}" 사용 중` : ''}`

interface KeyAccountsOptions<Account> {
  aliasPlaceholder: string
  aliasRequired: boolean
  keyPlaceholder: string
  /** Shown after an account's name. */
  note(account: Account): HTMLElement | null
  save(action: KeyAction): Promise<SaveAnswer>
  onSaved?(action: KeyAction, warning?: string): void
}

/** A list of named API keys with a row that adds one. Only the list is ever redrawn, so typed text stays. */
export function createKeyAccounts<Account extends AccountEntry>(options: KeyAccountsOptions<Account>) {
  const list = el('div', 'accounts')
  const status = messageLine()
  const listChanged = changeDetector()

  async function save(action: KeyAction) {
    const answer = await answerOf(options.save(action))
    status.textContent = answer.ok ? '' : answer.error || '저장하지 못했어요.'
    if (!answer.ok) return
    if (action.action === 'add') {
      alias.value = ''
      key.value = ''
    }
    options.onSaved?.(action, answer.warning)
  }

  const submit = busyButton('추가', 'primary', async () => {
    const missing = options.aliasRequired && !alias.value.trim() ? alias : !key.value.trim() && key
    if (!missing) return save({ action: 'add', label: alias.value, key: key.value })
    status.textContent = missing === alias ? '별칭을 입력해 주세요.' : 'API 키를 입력해 주세요.'
    missing.focus()
  })
  const alias = field(options.aliasPlaceholder, { submit })
  const key = field(options.keyPlaceholder, { type: 'password', submit })
  alias.className = 'short'

  function accountRow(account: Account, active: boolean) {
    const { id, label } = account
    const use = busyButton(active ? '사용 중' : '사용', active ? 'use primary' : 'use', () =>
      save({ action: 'activate', id }),
    )
    use.disabled = active
    const row = group(
      'div',
      'account-line',
      use,
      el('b', 'cut', label),
      options.note(account),
      busyButton('지우기', 'ghost last', () => save({ action: 'remove', id })),
    )
    return Object.assign(row, { role: 'group', ariaLabel: label })
  }

  return {
    list,
    addRow: group('div', 'captioned', el('span', 'caption', '계정 추가'), group('div', 'fields', alias, key, submit)),
    status,
    draw(accounts: readonly Account[], activeId: string | null | undefined) {
      if (!listChanged(accounts, activeId)) return
      redraw(list, ...accounts.map((account) => accountRow(account, account.id === activeId)))
    },
  }
}

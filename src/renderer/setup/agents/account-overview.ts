import { resetLabel, statusLabel, tone, type UsageRow, windows } from '../../../shared/account-usage.js'
import type { AccountEntry, AccountVendor } from '../../../shared/accounts.js'
import type { AppState } from '../../../shared/app-state.js'
import { changeDetector } from '../../../shared/change-detector.js'
import type { Result } from '../../../shared/result.js'
import { accountInfo } from '../../shared/account-info.js'
import { answerOf } from '../../shared/answer-of.js'
import { el } from '../../shared/elements.js'
import { busyButton, field, group, hint, messageLine, pill, redraw } from '../controls.js'
import type { SetupPage } from '../setup-page.js'

function usageRow({ label, percent, resetsAt }: UsageRow) {
  const bar = Object.assign(el('progress', tone(percent)), { max: 100, value: percent, ariaLabel: `${label} 사용량` })
  return group(
    'div',
    'usage',
    el('span', null, label),
    bar,
    el('span', null, `${Math.round(percent)}% 사용됨`),
    el('span', 'hint', resetLabel(resetsAt)),
  )
}

/** A vendor's accounts with their usage limits. `onAdded` starts the login that a new Codex account needs. */
export function createAccountOverview(page: SetupPage, vendor: AccountVendor, onAdded: () => unknown) {
  const list = el('div', 'accounts')
  const status = messageLine()
  const changed = changeDetector()

  async function send(request: Promise<Result>, fallback: string) {
    const answer = await answerOf(request)
    status.textContent = answer.ok ? '' : answer.error || fallback
    return answer.ok
  }

  const refresh = busyButton('새로고침', 'ghost last', () =>
    send(window.setup.refreshAccountUsage(vendor), '사용량을 확인하지 못했어요.'),
  )
  const submit = busyButton('계정 추가', '', async () => {
    const label = alias.value.trim()
    if (!label) {
      status.textContent = '계정 별칭을 입력해 주세요.'
      alias.focus()
    } else if (await send(window.setup.accountAdd(vendor, label), '계정을 추가하지 못했어요.')) {
      alias.value = ''
      onAdded()
    }
  })
  const alias = field('새 계정의 별칭', { submit })
  const addLine = group('div', 'fields', alias, submit)

  function accountBlock({ id, label }: AccountEntry, active: boolean, pending: AppState['accountChangePending']) {
    const activate = () =>
      vendor === 'opencode'
        ? window.setup.opencodeSave({ action: 'activate', id })
        : window.setup.accountActivate(vendor, id)
    const use = busyButton(
      active ? (pending ? '전환 대기' : '사용 중') : '사용',
      active ? 'use primary last' : 'use last',
      () => send(activate(), '계정을 바꾸지 못했어요.'),
    )
    use.disabled = active
    const remove =
      vendor === 'codex' &&
      id !== 'default' &&
      busyButton('목록에서 삭제', 'ghost', () =>
        send(window.setup.accountRemove(vendor, id), '계정을 삭제하지 못했어요.'),
      )
    const record = page.state().accountUsage[vendor][id]
    const rows = windows(record).map(usageRow)
    const block = group(
      'div',
      'account',
      group(
        'div',
        'account-line',
        el('b', 'cut', label),
        pending?.activeId === id && pill('현재 작업 중', 'warn'),
        use,
        remove,
      ),
      ...(rows.length ? rows : [hint(statusLabel(record))]),
    )
    return Object.assign(block, { role: 'group', ariaLabel: label })
  }

  return {
    element: group(
      'div',
      'stack overview',
      group('div', 'account-line', el('h3', null, '계정 및 사용량'), refresh),
      list,
      addLine,
      status,
    ),
    sync() {
      const state = page.state()
      const { accounts, activeId, unsupported, error, pending } = accountInfo(state, vendor)
      if (!changed(accounts, activeId, unsupported, error, state.accountUsage[vendor], pending)) return
      addLine.hidden = vendor !== 'codex' || Boolean(unsupported)
      const notice =
        pending && el('p', 'banner warn', '현재 작업은 기존 계정으로 끝나요. 작업이 끝나면 선택한 계정으로 전환돼요.')
      if (unsupported) return redraw(list, notice, hint(error || '이 공급자의 계정 전환은 아직 지원하지 않아요.'))
      const none =
        vendor === 'opencode' ? '등록된 계정이 없어요. 계정·키에서 추가할 수 있어요.' : '등록된 계정이 없어요.'
      const blocks = accounts.map((account) => accountBlock(account, account.id === activeId, pending))
      redraw(list, notice, ...(blocks.length ? blocks : [hint(error || none)]))
    },
  }
}

import type { OpencodeState } from '../../../shared/accounts.js'
import { changeDetector } from '../../../shared/change-detector.js'
import { KEY_PAGES } from '../../../shared/product-constants.js'
import { answerOf } from '../../shared/answer-of.js'
import { el } from '../../shared/elements.js'
import { banner, button, buttons, group, hint, pill } from '../controls.js'
import type { SetupPage } from '../setup-page.js'
import { accountsText, createKeyAccounts, keyPageButton } from './key-accounts.js'

type Account = OpencodeState['accounts'][number]

const BADGES = { expired: '만료됨', auth: '확인 필요', model: '모델 확인' }
const badgeOf = (account?: Account) => account?.status && BADGES[account.status]

const HINT_WITH_ACCOUNTS =
  '앱 계정 키가 이 컴퓨터의 터미널 로그인보다 우선해요. 터미널에서 키를 바꿨다면 앱에도 다시 등록해 주세요. 키는 이 앱 폴더에 계정별로 저장하고, 활성 계정 키만 OPENCODE_API_KEY 로 넘겨요. 키가 올바른지는 첫 요청에서 확인돼요.'
const HINT_WITHOUT_ACCOUNTS =
  '키는 이 앱 폴더에 계정별로 저장하고, 활성 계정 키만 OpenCode 자식 프로세스에 OPENCODE_API_KEY 로 넘겨요. 계정을 등록하지 않으면 이 컴퓨터의 터미널 로그인을 그대로 써요. 키가 올바른지는 첫 요청에서 확인돼요.'

function bannerOf(state: OpencodeState, notice: string) {
  if (state.error) return banner('danger', 'OpenCode 설정 확인', state.error)
  const active = state.accounts.find(({ id }) => id === state.activeId)
  const planWarning =
    active &&
    state.planSource === 'env' &&
    `OPENCODE_PLAN=${state.plan} 환경변수 때문에 ${state.plan === 'zen' ? 'Zen' : 'Go'} 모델을 보여줘요. 앱 계정 키와 맞는지 확인해 주세요.`
  if (notice || planWarning)
    return banner('warn', 'OpenCode 설정 확인', [notice, planWarning].filter(Boolean).join(' '))
  if (!state.accounts.length) {
    return banner(
      'warn',
      'OpenCode 계정을 등록해 주세요',
      'API 키와 별칭을 넣으면 계정으로 저장돼요. 터미널에서 opencode auth login 을 했다면 키 없이도 동작해요.',
    )
  }
  const badge = badgeOf(active)
  const detail = [accountsText(state.accounts.length, active), badge].filter(Boolean).join(' · ')
  return banner(badge ? 'warn' : 'ok', 'OpenCode 계정', detail)
}

/**
 * Manages the OpenCode keys that the app stores, and starts the connection check. After a key that was saved with a
 * warning the form stays on screen: `onWarning` removes what an earlier check has said.
 */
export function createOpencodeForm(
  page: SetupPage,
  { diagnose, onWarning }: { diagnose(): unknown; onWarning(): unknown },
) {
  const top = el('div')
  const bottom = hint('')
  const changed = changeDetector()
  let notice = ''

  const accounts = createKeyAccounts<Account>({
    aliasPlaceholder: '별칭(선택)',
    aliasRequired: false,
    keyPlaceholder: 'API 키 붙여넣기',
    note(account) {
      const badge = badgeOf(account)
      return badge ? pill(badge, 'warn') : null
    },
    save: (action) => window.setup.opencodeSave(action),
    onSaved({ action }, warning = '') {
      // The save has cleared the cached model list.
      void answerOf(window.setup.listModels('opencode'))
      notice = warning
      sync()
      const first = action === 'add' && page.state().opencode.accounts.length <= 1
      if (!element.isConnected) return
      if (warning) onWarning()
      else if (first || page.mode() === 'onboarding') diagnose()
    },
  })
  const links = buttons(keyPageButton(KEY_PAGES.opencode), button('다시 확인', '', diagnose))
  const element = group(
    'div',
    'stack',
    top,
    group('div', 'card stack', accounts.list, accounts.addRow, accounts.status, links),
    bottom,
  )

  function sync() {
    const { opencode } = page.state()
    if (!changed(opencode, notice)) return
    top.replaceChildren(bannerOf(opencode, notice))
    accounts.draw(opencode.accounts, opencode.activeId)
    bottom.textContent = opencode.accounts.length ? HINT_WITH_ACCOUNTS : HINT_WITHOUT_ACCOUNTS
  }

  return { element, sync }
}

import { changeDetector } from '../../../shared/change-detector.js'
import { KEY_PAGES } from '../../../shared/product-constants.js'
import { answerOf } from '../../shared/answer-of.js'
import { el } from '../../shared/elements.js'
import { busyButton, buttons, field, group, hint, messageLine } from '../controls.js'
import type { SetupPage } from '../setup-page.js'
import { keyPageButton } from './key-accounts.js'

/** Registers, replaces and removes the Anthropic API key, and switches between it and the subscription. */
export function createClaudeKeyForm(page: SetupPage) {
  const toggle = el('input', 'switch')
  toggle.type = 'checkbox'
  const toggleText = el('span')
  const status = messageLine()
  const changed = changeDetector()

  async function save(payload: Parameters<typeof window.setup.claudeKeySave>[0]) {
    const answer = await answerOf(window.setup.claudeKeySave(payload))
    status.textContent = answer.ok ? '' : answer.error || '저장하지 못했어요.'
    toggle.checked = (answer.ok ? answer : page.state()).claudeApiKey.enabled
    return answer.ok
  }

  toggle.addEventListener('change', () => save({ enabled: toggle.checked }))
  const remove = busyButton('키 지우기', 'ghost last', () => save({ action: 'remove' }))
  const submit = busyButton('등록', 'primary', async () => {
    if (!key.value.trim()) {
      status.textContent = 'API 키를 입력해 주세요.'
      key.focus()
    } else if (await save({ key: key.value })) key.value = ''
  })
  const key = field('', { type: 'password', name: 'Anthropic API 키', submit })

  return {
    element: group(
      'div',
      'stack',
      group(
        'div',
        'card stack',
        group('div', 'account-line', group('label', 'check', toggle, toggleText), remove),
        group('div', 'fields', key, submit),
        buttons(keyPageButton(KEY_PAGES.claude)),
        status,
      ),
      hint(
        "키를 등록한 뒤 스위치나 'API 키로 전환' 버튼으로 켜요. 켜 두면 Claude 세션이 구독 로그인 대신 이 키로 돌아요. 사용량은 Console 조직에 과금되고, Max·Ultra 구독에 연결한 조직이면 매달 받는 API 크레딧에서 먼저 빠져요. 끄면 다시 구독 로그인을 써요. 바꾼 설정은 지금 작업이 끝난 뒤 새 세션부터 적용돼요.",
      ),
    ),
    sync() {
      const { hasKey, enabled, error } = page.state().claudeApiKey
      if (!changed(hasKey, enabled, error)) return
      toggle.checked = enabled
      toggle.disabled = !hasKey
      toggleText.textContent = hasKey ? '구독 대신 API 키로 실행' : 'API 키를 먼저 등록해 주세요'
      remove.hidden = !hasKey && !error
      key.placeholder = hasKey ? '새 API 키로 바꾸기' : 'Anthropic API 키 붙여넣기 (sk-ant-…)'
      submit.textContent = hasKey ? '바꾸기' : '등록'
      status.textContent = error
    },
  }
}

import { answerOf } from '../../shared/answer-of.js'
import { el } from '../../shared/elements.js'
import { vendorPicture } from '../../shared/vendor-picture.js'
import { group } from '../controls.js'

const TERMS = [
  [
    '외부 AI 제공 서비스를 사용해요.',
    '대화 내용과 에이전트가 도구로 읽은 고객사 데이터(매출·광고·화면 정보 등)가 외부 제공자에게 전송되며, 모델 개선에 사용될 수 있어요.',
    '데이터는 미국에서 처리돼요.',
  ],
  ['고객사 데이터를 제공할 권한이 있는 경우에만 동의해 주세요.', '개인정보나 비밀 정보는 입력하지 마세요.'],
  ['동의하지 않아도 Claude와 Codex 등 다른 에이전트를 사용할 수 있어요.'],
  ['무료 제공량과 응답 속도는 제공자 상황에 따라 달라져요.'],
]

/** A button outside the card that submits it: it receives the function to call, or null while it must be disabled. */
export type ConsentButton = (submit: (() => void) | null) => void

/** The free engine's data-use terms. Without an outside button the card has its own. */
export function consentCard(onAccepted: () => unknown, outsideButton?: ConsentButton): HTMLElement {
  const agreed = el('input')
  agreed.type = 'checkbox'
  const status = el('p', 'sub')
  status.role = 'status'
  const ownButton = el('button', 'button primary', '다음')
  ownButton.disabled = true

  function offer() {
    const ready = agreed.checked && !agreed.disabled
    ownButton.disabled = !ready
    if (card.isConnected) outsideButton?.(ready ? submit : null)
  }
  async function submit() {
    agreed.disabled = true
    offer()
    status.textContent = '연결하는 중이에요…'
    const answer = await answerOf(window.setup.quorlixConsent(true))
    status.textContent = answer.ok ? '' : answer.error || '연결하지 못했어요. 다시 시도해 주세요.'
    if (answer.ok) await onAccepted()
    agreed.disabled = false
    offer()
  }
  agreed.addEventListener('change', offer)
  ownButton.addEventListener('click', submit)

  const card = group(
    'section',
    'card consent stack',
    group(
      'header',
      '',
      vendorPicture('quorlix'),
      group('div', 'words', el('b', null, 'Quorlix Tavoni'), el('span', 'sub', '무료 제공 · Apple Silicon 전용')),
    ),
    el('h3', null, '데이터 수집 및 개선 안내'),
    group('div', 'terms', ...TERMS.map((lines) => el('p', null, lines.join('\n')))),
    group('label', 'check', agreed, '이용약관에 동의합니다'),
    !outsideButton && group('div', 'buttons end', ownButton),
    status,
  )
  card.ariaLabel = 'Quorlix Tavoni 데이터 수집 및 개선 안내'
  return card
}

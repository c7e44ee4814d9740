/*
 * Shows the settings for alerts about new orders and saves them. The controls start from the saved
 * settings, and values gathers their current state into one object. That object serves twice: it
 * is what gets written, and its JSON is compared with the text kept in before to tell whether
 * something is unsaved.
 */
import type { OrderAlerts } from '../../data/records.js'
import { el, icon } from './element.js'
import { askFirst, card, field, heading, notify, submit } from './parts.js'
import { read, write } from './requests.js'
import { guardLeaving, type View } from './router.js'

const CHANNELS = { app: '앱 알림', text: '문자', mail: '메일' }

const input = (type: string, name: string, value: string, more = {}) => el('input', { type, name, value, ...more })
/**
 * The control sits inside its label, so a click on the text toggles it without an id.
 */
const tick = (label: string, control: HTMLInputElement) => el('label', { class: 'tick' }, control, label)

export const showOrderAlerts: View = async ({ signal }) => {
  const saved = await read<OrderAlerts>('/api/orders/alerts', signal)
  const enabled = el('input', { type: 'checkbox', role: 'switch', checked: saved.enabled })
  const onWeekends = el('input', { type: 'checkbox', checked: saved.onWeekends })
  // The radios share one name, so only one can be chosen and FormData reports it as channel.
  const channels = Object.entries(CHANNELS).map(([value, label]) =>
    tick(label, input('radio', 'channel', value, { checked: value === saved.channel })),
  )
  // An editable div is no form control, so FormData passes over it and values has to add its text.
  const note = el('div', { class: 'editable', contenteditable: 'plaintext-only', role: 'textbox' }, saved.note)
  note.ariaLabel = '담당자 메모'

  const form = el('form', { class: 'form', novalidate: true })
  // FormData skips controls without a name, such as the two checkboxes, and disabled ones, such as
  // the account. The checkboxes are therefore added as booleans, which also keeps an unchecked one
  // in the object as false.
  const values = () => ({
    ...Object.fromEntries(new FormData(form)),
    enabled: enabled.checked,
    onWeekends: onWeekends.checked,
    note: note.textContent,
  })
  async function clearNote() {
    const question = { title: '메모를 비울까요?', text: '담당자 메모가 모두 사라져요.', yes: '삭제', no: '그대로 두기' }
    // Only the page changes here; the emptied note reaches the server with the next save.
    if (await askFirst(question)) note.replaceChildren()
  }
  form.append(
    el('div', { class: 'ticks' }, tick('새 주문 알림 받기', enabled), tick('주말에도 받기', onWeekends)),
    el('div', { class: 'ticks', role: 'radiogroup', 'aria-label': '받을 방법' }, ...channels),
    el(
      'div',
      { class: 'pair' },
      field('알릴 최소 금액', input('number', 'minimumTotal', saved.minimumTotal, { min: 0, step: 1000 })),
      field('알림 계정', input('text', 'account', '대표 계정', { disabled: true }), '대표 계정으로만 보내요.'),
      field('시작일', input('date', 'startsOn', saved.startsOn), '비워 두면 바로 시작해요.'),
      field('방해 금지 시작', input('time', 'quietFrom', saved.quietFrom)),
      field('소리 크기', input('range', 'volume', saved.volume, { min: 0, max: 100 })),
      field('표시 색', input('color', 'colour', saved.colour)),
    ),
    el('div', { class: 'field' }, el('b', { 'aria-hidden': 'true' }, '담당자 메모'), note),
    el('p', { class: 'form-problem', role: 'alert' }),
    el(
      'div',
      { class: 'form-end' },
      el('button', { type: 'button', class: 'button', click: clearNote }, '메모 비우기'),
      el('button', { class: 'button primary' }, '저장'),
    ),
  )
  // Taken after the controls are in the form, since FormData would find none earlier and the form
  // would look edited at once. Reading the controls rather than saved also allows for values that
  // the browser has adjusted.
  let before = JSON.stringify(values())
  form.addEventListener('submit', (event) => {
    event.preventDefault()
    void submit(form, async () => {
      const sent = values()
      await write('/api/orders/alerts', sent)
      // The copy made before the write is kept, so edits made while it was running still count as
      // unsaved.
      before = JSON.stringify(sent)
      notify('알림 설정을 저장했어요.')
    })
  })
  // A form that is no longer on the page holds nobody back.
  guardLeaving(() => form.isConnected && JSON.stringify(values()) !== before)

  return {
    title: '주문 알림',
    content: [
      el('a', { class: 'back', href: '/orders' }, icon('back'), '주문'),
      heading('주문 알림', '새 주문을 언제, 어떻게 알려 드릴지 정해요.'),
      card('설정', null, form),
    ],
  }
}

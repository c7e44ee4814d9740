/*
 * Builds the form for a new coupon with a ticket beside it that shows what is being made. `input`
 * turns the controls into the data for the server, and the ticket, the check on unsaved changes
 * and the saving all read through it. After saving, the page moves to the coupon list, filtered by
 * the status the server gave the new coupon.
 */
import type { Coupon, CouponInput } from '../../data/records.js'
import { benefit, ISSUES } from './coupons.js'
import { dateField, dateInput, isDay } from './date-field.js'
import { el, icon } from './element.js'
import { day, today, won } from './format.js'
import { card, field, heading, notify, select, submit } from './parts.js'
import { write } from './requests.js'
import { guardLeaving, type View } from './router.js'

export const newCoupon: View = async ({ go }) => {
  const name = el('input', { name: 'name', maxlength: 40, autocomplete: 'off' })
  const kind = select('kind', [
    ['amount', '금액 할인 (원)'],
    ['percent', '비율 할인 (%)'],
  ])
  const value = el('input', { name: 'value', inputmode: 'numeric', value: '3000' })
  const minimumOrder = el('input', { name: 'minimumOrder', inputmode: 'numeric', value: '30000' })
  const startsOn = dateInput('startsOn', today())
  const endsOn = dateInput('endsOn', today(13))
  const issue = select('issue', Object.entries(ISSUES))

  // Takes numbers the way people write them: "3,000원" becomes 3000. An empty field must give NaN,
  // because `Number('')` would be 0 and look like a real entry.
  const wholeNumber = (control: HTMLInputElement) => Number(control.value.replace(/[,\s원%]/g, '') || Number.NaN)
  const input = (): CouponInput => ({
    name: name.value,
    kind: kind.value as CouponInput['kind'],
    value: wholeNumber(value),
    minimumOrder: wholeNumber(minimumOrder),
    startsOn: startsOn.value,
    endsOn: endsOn.value,
    issue: issue.value as CouponInput['issue'],
  })

  const ticket = el('div', { class: 'ticket', 'aria-live': 'polite' })
  const form = el(
    'form',
    { class: 'form', novalidate: true },
    field('쿠폰 이름', name, '고객의 쿠폰함에 이 이름으로 보여요.'),
    el('div', { class: 'pair' }, field('할인 방식', kind), field('할인 값', value)),
    el('div', { class: 'pair' }, field('최소 주문 금액', minimumOrder), field('발급 방식', issue)),
    el('div', { class: 'pair' }, dateField('시작일', startsOn), dateField('종료일', endsOn)),
    el('p', { class: 'form-problem', role: 'alert' }),
    el(
      'div',
      { class: 'form-end' },
      el('a', { class: 'button', href: '/crm/coupons' }, '취소'),
      el('button', { class: 'button primary', 'data-agent-gate': 'send' }, '쿠폰 발급'),
    ),
  )
  form.addEventListener('submit', (event) => {
    event.preventDefault()
    void submit(form, async () => {
      const { coupon } = await write<{ coupon: Coupon }>('/api/crm/coupons', input())
      // The fields still differ from `before`, so the check is switched off before `go` leaves.
      guardLeaving(() => false)
      notify(`쿠폰을 만들었어요: ${coupon.name}`)
      // The list shows active coupons by default, so without the status a coupon that starts later
      // would not be in view.
      go(`/crm/coupons?status=${coupon.status}`)
    })
  })

  const update = () => {
    const coupon = input()
    // False for an emptied field or text that is no number; the ticket then asks for a value
    // instead of showing a discount of NaN.
    const hasValue = Number.isFinite(coupon.value)
    // A minimum order of NaN fails the comparison with 0 and reads like no minimum. The end date
    // is formatted only if it parses, since it may be half typed.
    ticket.replaceChildren(
      el('small', {}, name.value || '쿠폰 이름'),
      el('strong', {}, hasValue ? benefit(coupon) : '할인 값을 적어 주세요'),
      el('span', {}, coupon.minimumOrder > 0 ? `${won(coupon.minimumOrder)} 이상 주문할 때` : '주문 금액과 관계없이'),
      el('span', {}, isDay(endsOn.value) ? `${day(endsOn.value)}까지` : ''),
    )
  }
  // Also hears a day picked from the calendar, because the date field sends a bubbling input event
  // of its own.
  form.addEventListener('input', update)
  update()
  // Compared as JSON, which writes NaN as null, so emptying a number counts as a change and typing
  // it back undoes it.
  const before = JSON.stringify(input())
  guardLeaving(() => JSON.stringify(input()) !== before)

  return {
    title: '쿠폰 만들기',
    content: [
      el('a', { class: 'back', href: '/crm/coupons' }, icon('back'), '쿠폰'),
      heading('쿠폰 만들기', '할인과 기간을 정하면 바로 쓸 수 있어요.'),
      el('div', { class: 'columns form-page' }, card('내용', null, form), card('미리 보기', null, ticket)),
    ],
  }
}

/*
 * Builds one form for both new and existing campaigns, with a live preview beside it. Segments and
 * coupons are loaded first, because they are the options of two selects. From then on the controls
 * hold the state: `inputOf` reads them for saving and for the check on unsaved changes, and
 * `update` reads them for the preview. Saving as a draft and scheduling share `save` and differ in
 * whether a sending time goes along. The same controls are also offered to an agent through the
 * form driver.
 */
import { koreanTime } from '../../data/calendar.js'
import type { Campaign, CampaignInput, Coupon, Segment } from '../../data/records.js'
import { CHANNELS, messageBubble } from './campaigns.js'
import { el, icon } from './element.js'
import { offerFormToAgent } from './form-driver.js'
import { day, number, time, today } from './format.js'
import { card, field, heading, notify, select, submit } from './parts.js'
import { read, write } from './requests.js'
import { guardLeaving, type Place, type View } from './router.js'

/**
 * Half hours from 08:00 to 20:30. Index 5 gives 8 + 2 = 10 and is odd, so it reads 10:30; index 25
 * gives 20:30. Value and label are the same text.
 */
const HOURS = Array.from({ length: 26 }, (_, index) => {
  const text = `${String(8 + Math.floor(index / 2)).padStart(2, '0')}:${index % 2 ? '30' : '00'}`
  return [text, text] as [string, string]
})

/**
 * A null `campaign` means a new one: the fields get their defaults and saving goes to the
 * collection's address.
 */
async function campaignForm({ signal, go }: Place, campaign: Campaign | null) {
  const [{ items: segments }, { items: coupons }] = await Promise.all([
    read<{ items: Segment[] }>('/api/crm/segments', signal),
    read<{ items: Coupon[] }>('/api/crm/coupons', signal),
  ])
  // Used as text to cut the Korean day and clock time from, not as an instant. It has to match
  // `sendAt` below, which reads the two selects as Korean time.
  const korean = campaign?.sendAt ? koreanTime(Date.parse(campaign.sendAt)).toISOString() : null
  const dates = Array.from({ length: 60 }, (_, index) => today(index)).map(
    (text) => [text, day(text)] as [string, string],
  )

  const name = el('input', { name: 'name', maxlength: 40, value: campaign?.name, autocomplete: 'off' })
  const segment = select(
    'segmentId',
    segments.map(({ id, name, size }) => [id, `${name} · ${number(size)}명`]),
    campaign?.segmentId ?? 'recent',
  )
  const channel = select('channel', Object.entries(CHANNELS), campaign?.channel)
  // Ended coupons are left out. Option values are text, so ids become strings here and `inputOf`
  // turns them back into numbers; the empty value means no coupon and becomes null.
  const coupon = select(
    'couponId',
    [
      ['', '쿠폰 없이'],
      ...coupons
        .filter(({ status }) => status !== 'ended')
        .map(({ id, name }) => [String(id), name] as [string, string]),
    ],
    String(campaign?.couponId ?? ''),
  )
  const message = el('textarea', { name: 'message', rows: 8, maxlength: 1000 }, campaign?.message)
  const date = select('sendAt', dates, korean?.slice(0, 10) ?? today(1))
  const hour = select('hour', HOURS, korean?.slice(11, 16) ?? '10:30')
  hour.ariaLabel = '보낼 시각'

  const preview = el('div', { class: 'phone' })
  const summary = el('p', { class: 'muted' })
  // The fixed offset makes the choice Korean time whatever zone the browser is in: 2026-01-31 at
  // 10:30 becomes 2026-01-31T01:30:00.000Z.
  const sendAt = () => new Date(`${date.value}T${hour.value}:00+09:00`).toISOString()
  // A draft gets null for `sendAt`, so the day and hour on screen are not saved with it.
  const inputOf = (isScheduled: boolean): CampaignInput => ({
    name: name.value,
    channel: channel.value as CampaignInput['channel'],
    segmentId: segment.value,
    message: message.value,
    couponId: coupon.value ? Number(coupon.value) : null,
    sendAt: isScheduled ? sendAt() : null,
  })

  const form = el('form', { class: 'form', novalidate: true })
  const save = (isScheduled: boolean) =>
    submit(form, async () => {
      const path = campaign ? `/api/crm/campaigns/${campaign.id}` : '/api/crm/campaigns'
      const { campaign: saved } = await write<{ campaign: Campaign }>(path, inputOf(isScheduled))
      // The fields still differ from `before` at this point, so the check is replaced before `go`
      // leaves the page.
      guardLeaving(() => false)
      notify(isScheduled ? `${time(saved.sendAt!)}에 보낼게요.` : '초안으로 저장했어요.')
      go(`/crm/campaigns/${saved.id}`)
    })
  form.append(
    field('캠페인 이름', name, '고객에게는 보이지 않아요.'),
    el('div', { class: 'pair' }, field('받을 고객', segment), field('보낼 방법', channel)),
    field('메시지', message, '#{고객명}은 받는 고객의 이름으로 바뀌어요.'),
    field('함께 보내는 쿠폰', coupon),
    el('div', { class: 'pair' }, field('보낼 날짜', date, '아침 8시부터 밤 9시 사이에 보내요.'), field('시각', hour)),
    el('p', { class: 'form-problem', role: 'alert' }),
    el(
      'div',
      { class: 'form-end' },
      el('button', { type: 'button', class: 'button', click: () => void save(false) }, '초안으로 저장'),
      el('button', { class: 'button primary', 'data-agent-gate': 'send' }, '예약 등록'),
    ),
  )
  // Reached by the scheduling button, which submits by default. The draft button has type `button`
  // and calls `save` itself.
  form.addEventListener('submit', (event) => {
    event.preventDefault()
    void save(true)
  })

  const update = () => {
    preview.replaceChildren(messageBubble(message.value))
    summary.textContent = `${segment.selectedOptions[0]!.text}에게 ${time(sendAt())}에 보내요.`
  }
  form.addEventListener('input', update)
  // Building the form fires no input event, so the first preview is drawn by hand.
  update()
  // Taken once the fields hold their starting values. Passing true includes the sending time, so a
  // change of day or hour counts too, while typing something and undoing it doesn't.
  const before = JSON.stringify(inputOf(true))
  guardLeaving(() => JSON.stringify(inputOf(true)) !== before)
  offerFormToAgent({
    screenId: 'campaign-form',
    signal,
    fields: { name, segmentId: segment, channel, message, couponId: coupon, date, hour },
    actions: {
      previewAudience: {
        description: '지금 고른 고객이 몇 명인지 다시 세요.',
        async run() {
          // Reads the segments again instead of using the list loaded with the form, so the size
          // is current. It is undefined if the chosen segment is no longer in the answer.
          const { items } = await read<{ items: Segment[] }>('/api/crm/segments', signal)
          return { size: items.find(({ id }) => id === segment.value)?.size }
        },
      },
    },
  })

  const title = campaign ? '캠페인 고치기' : '캠페인 만들기'
  return {
    title,
    content: [
      el('a', { class: 'back', href: '/crm/campaigns' }, icon('back'), '캠페인'),
      heading(title, campaign?.name ?? '받을 고객과 메시지를 정하면 시간에 맞춰 보내 드려요.'),
      el('div', { class: 'columns form-page' }, card('내용', null, form), card('미리 보기', null, preview, summary)),
    ],
  }
}

export const newCampaign: View = (place) => campaignForm(place, null)

/**
 * The campaign has to be there before the form is built, because its values become the starting
 * state that later changes are compared with.
 */
export const editCampaign: View = async (place) =>
  campaignForm(place, await read<Campaign>(`/api/crm/campaigns/${place.id}`, place.signal))

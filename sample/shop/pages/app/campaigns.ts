/*
 * Shows the list of campaigns and the page of a single one, and lends the campaign form its
 * channel names and message bubble. The list is read whole and filtered here by the `status` in
 * the query; picking another status goes through `choose`. The single page reads its campaign by
 * id and adds results once it was sent. What can be shown or edited depends on the status
 * throughout.
 */
import type { Campaign, CampaignChannel, CampaignStatus } from '../../data/records.js'
import { el, icon } from './element.js'
import { number, percent, time, won } from './format.js'
import { card, choices, empty, heading, linkButton, pill, ranking, table } from './parts.js'
import { read } from './requests.js'
import type { View } from './router.js'

/**
 * The form uses these entries as its options, so their order here is the order there. The Record
 * type demands a name for each channel.
 */
export const CHANNELS: Record<CampaignChannel, string> = { alimtalk: '알림톡', sms: '문자', email: '이메일' }

/**
 * Makes the pills anew on each call, because an element can stand in only one place and each row
 * needs its own.
 */
const statusPill = (status: CampaignStatus) =>
  ({ draft: pill('초안'), scheduled: pill('예약', 'brand'), sent: pill('보냄', 'ok') })[status]

/**
 * Replaces each placeholder with a sample name, as a customer would see the message. An empty
 * message is falsy and gives way to the hint. The text is passed as a child of `el`, so markup
 * typed into it is shown as typed.
 */
export const messageBubble = (message: string) =>
  el('div', { class: 'bubble' }, message.replaceAll('#{고객명}', '김하은') || '여기에 메시지가 보여요.')

export const showCampaigns: View = async ({ query, signal, choose }) => {
  const { items } = await read<{ items: Campaign[] }>('/api/crm/campaigns', signal)
  const status = query.get('status') ?? 'all'
  // A status in the query that no campaign has leaves nothing, which leads to the empty notice
  // below.
  const shown = items.filter((campaign) => status === 'all' || campaign.status === status)
  // Counts over `items`, not `shown`, so the numbers on the choices stay the same whichever one is
  // picked.
  const count = (wanted: CampaignStatus) => items.filter((campaign) => campaign.status === wanted).length
  return {
    title: '캠페인',
    content: [
      heading(
        '캠페인',
        '고객에게 보내는 메시지를 준비하고 결과를 봐요.',
        linkButton('/crm/campaigns/new', '캠페인 만들기', 'plus', 'primary'),
      ),
      choices(
        'status',
        '상태',
        [
          ['all', `전체 ${items.length}`],
          ['scheduled', `예약 ${count('scheduled')}`],
          ['sent', `보냄 ${count('sent')}`],
          ['draft', `초안 ${count('draft')}`],
        ],
        status,
        (value) => choose('status', value),
      ),
      shown.length === 0
        ? empty('여기에 맞는 캠페인이 없어요', '다른 상태를 고르거나 새로 만들어 보세요.')
        : table(
            '캠페인 목록',
            [
              {
                name: '캠페인',
                value: ({ name, channel, segmentName }) =>
                  el('span', { class: 'two-lines' }, name, el('small', {}, `${CHANNELS[channel]} · ${segmentName}`)),
              },
              { name: '상태', value: ({ status }) => statusPill(status) },
              { name: '보내는 시간', value: ({ sendAt }) => (sendAt ? time(sendAt) : '–'), isExtra: true },
              {
                name: '받은 고객',
                // Zero also shows as a dash here, unlike the orders below.
                value: ({ delivered }) => (delivered ? number(delivered) : '–'),
                isNumber: true,
                isExtra: true,
              },
              { name: '열람', value: ({ opened, delivered }) => percent(opened, delivered), isNumber: true },
              {
                name: '주문',
                // Goes by the status and not by the number: a sent campaign without orders shows
                // 0, one that is still waiting shows a dash.
                value: ({ orders, status }) => (status === 'sent' ? number(orders) : '–'),
                isNumber: true,
                isExtra: true,
              },
              {
                name: '매출',
                value: ({ revenue, status }) => (status === 'sent' ? won(revenue) : '–'),
                isNumber: true,
              },
            ],
            shown,
            ({ id }) => `/crm/campaigns/${id}`,
          ),
    ],
  }
}

export const showCampaign: View = async ({ id, signal }) => {
  const campaign = await read<Campaign>(`/api/crm/campaigns/${id}`, signal)
  const { name, status, audience, delivered, opened, clicked, orders, revenue } = campaign
  // Each share is taken of the step before it, not of the whole audience. With an audience of
  // 1000, 950 delivered, 380 opened, 95 clicked and 19 orders, the ratios are 0.95, 0.4, 0.25 and
  // 0.2. The steps are built for each status but shown for sent campaigns alone.
  const steps = [
    {
      name: '받은 고객',
      value: delivered,
      note: `보낸 ${number(audience)}명 가운데 ${percent(delivered, audience)}`,
    },
    { name: '열람', value: opened, note: `받은 고객의 ${percent(opened, delivered)}` },
    { name: '클릭', value: clicked, note: `열어 본 고객의 ${percent(clicked, opened)}` },
    { name: '주문', value: orders, note: `클릭한 고객의 ${percent(orders, clicked)}` },
  ]
  // Pairs of term and text, flattened into `dt` and `dd` elements below. The spread of an empty
  // list leaves the revenue row out until the campaign was sent.
  const facts: [string, string][] = [
    ['받을 고객', `${campaign.segmentName} · ${number(audience)}명`],
    ['보낼 방법', CHANNELS[campaign.channel]],
    ['보내는 시간', campaign.sendAt ? time(campaign.sendAt) : '정하지 않았어요'],
    ['함께 보내는 쿠폰', campaign.couponName ?? '없음'],
    ...(status === 'sent' ? [['매출', won(revenue)] satisfies [string, string]] : []),
  ]
  // A sent campaign gets no edit button. Where the results don't apply, the condition yields
  // false, which `el` skips as a child.
  return {
    title: name,
    content: [
      el('a', { class: 'back', href: '/crm/campaigns' }, icon('back'), '캠페인'),
      heading(
        name,
        statusPill(status),
        status !== 'sent' &&
          linkButton(`/crm/campaigns/${id}/edit`, status === 'draft' ? '이어서 쓰기' : '고치기', 'edit', 'primary'),
      ),
      el(
        'div',
        { class: 'columns' },
        card('메시지', null, el('div', { class: 'phone' }, messageBubble(campaign.message))),
        el(
          'div',
          { class: 'stack' },
          card(
            '보내기 정보',
            null,
            el(
              'dl',
              { class: 'facts wide' },
              ...facts.flatMap(([term, text]) => [el('dt', {}, term), el('dd', {}, text)]),
            ),
          ),
          status === 'sent' &&
            card('결과', null, ranking(steps.map((step) => ({ ...step, text: number(step.value) })))),
        ),
      ),
    ],
  }
}

/*
 * Shows advertising in two views: all campaigns together, and one campaign with its ad sets. Both
 * take the period from the address, read the figures from the server, and return a title and
 * content built from the same chart and figure columns. Choosing another period goes through
 * `choose`, and links between the views carry `days` along so that the period stays.
 */
import type { AdCampaign, AdFigures } from '../../data/records.js'
import { trendChart } from './chart.js'
import { el, icon } from './element.js'
import { number, percent, ratio, shortWon, won } from './format.js'
import { card, heading, periods, table } from './parts.js'
import { read } from './requests.js'
import type { View } from './router.js'

/**
 * Campaigns and ad sets both carry these figures, so both tables use the same columns. Click rate
 * and ROAS take the whole record because they need two figures.
 */
const columns = [
  { name: '광고비', value: ({ spend }: AdFigures) => won(spend), isNumber: true },
  { name: '노출', value: ({ impressions }: AdFigures) => number(impressions), isNumber: true, isExtra: true },
  { name: '클릭', value: ({ clicks }: AdFigures) => number(clicks), isNumber: true, isExtra: true },
  { name: '클릭률', value: (ad: AdFigures) => percent(ad.clicks, ad.impressions), isNumber: true, isExtra: true },
  { name: '구매', value: ({ purchases }: AdFigures) => number(purchases), isNumber: true, isExtra: true },
  { name: '매출', value: ({ revenue }: AdFigures) => won(revenue), isNumber: true },
  { name: 'ROAS', value: (ad: AdFigures) => ratio(ad.revenue, ad.spend), isNumber: true },
]

/**
 * Days and values come from the same `daily`, so the value at each position belongs to the day at
 * that position.
 */
const flow = (daily: AdCampaign['daily']) =>
  trendChart({
    label: '날짜별 광고 매출과 광고비',
    days: daily.map(({ day }) => day),
    isRunning: true,
    series: [
      { name: '광고 매출', values: daily.map(({ revenue }) => revenue), look: 'main' },
      { name: '광고비', values: daily.map(({ spend }) => spend), look: 'second' },
    ],
    text: won,
    edgeText: shortWon,
  })

export const showAds: View = async ({ query, signal, choose }) => {
  // The period is text taken from the address, 30 when absent, and is encoded before it enters the
  // request.
  const days = query.get('days') ?? '30'
  const { items } = await read<{ items: AdCampaign[] }>(`/api/meta/campaigns?days=${encodeURIComponent(days)}`, signal)
  // Adds up campaigns by position, not by date, so they must share the same days in the same
  // order, and there must be at least one. Spends of 10,000 and 5,000 at position 0 give 15,000
  // for the first day.
  const daily = items[0]!.daily.map(({ day }, index) => ({
    day,
    spend: items.reduce((sum, campaign) => sum + campaign.daily[index]!.spend, 0),
    revenue: items.reduce((sum, campaign) => sum + campaign.daily[index]!.revenue, 0),
  }))
  return {
    title: '광고',
    content: [
      heading(
        '광고',
        '메타 광고에 쓴 돈과 그 광고가 만든 매출이에요.',
        periods(days, (value) => choose('days', value)),
      ),
      card('광고 흐름', null, flow(daily)),
      table(
        '광고 캠페인',
        [
          {
            name: '캠페인',
            value: ({ name, objective, adSets }) =>
              el('span', { class: 'two-lines' }, name, el('small', {}, `${objective} · 광고 세트 ${adSets.length}개`)),
          },
          ...columns,
        ],
        items,
        ({ id }) => `/dashboard/meta/${id}?days=${days}`,
      ),
    ],
  }
}

export const showAdCampaign: View = async ({ id, query, signal, choose }) => {
  const days = query.get('days') ?? '30'
  const campaign = await read<AdCampaign>(`/api/meta/campaigns/${id}?days=${encodeURIComponent(days)}`, signal)
  return {
    title: campaign.name,
    content: [
      el('a', { class: 'back', href: `/dashboard/meta?days=${days}` }, icon('back'), '광고'),
      heading(
        campaign.name,
        `${campaign.objective} · 하루 예산 ${won(campaign.dailyBudget)}`,
        periods(days, (value) => choose('days', value)),
      ),
      card('광고 흐름', null, flow(campaign.daily)),
      table(
        '광고 세트',
        [
          {
            name: '광고 세트',
            value: ({ name, audience }) => el('span', { class: 'two-lines' }, name, el('small', {}, audience)),
          },
          { name: '하루 예산', value: ({ dailyBudget }) => won(dailyBudget), isNumber: true, isExtra: true },
          ...columns,
        ],
        campaign.adSets,
      ),
    ],
  }
}

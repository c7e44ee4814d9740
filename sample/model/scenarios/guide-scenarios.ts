import { dayText } from '../../shop/data/calendar.js'
import type { Scenario, Step, ToolUse, Turn } from './scenario.js'
import { dataOf, failed, periodOf, table, today, won } from './shop-answers.js'

/** Calls the tools in sequence and formats the last one's data with `word`. */
const lookUp = <Data>(uses: ToolUse[], word: (data: Data) => string): Step[] => [
  ...uses.map((use) => ({ call: [use] })),
  {
    say(turn: Turn) {
      const data = dataOf<Data>(turn)
      return data ? word(data) : failed(turn)
    },
  },
]
const SHOPS: ToolUse = { tool: 'list_accessible_shops', input: {} }

/**
 * Finding the way in the web app, and trying things without saving them. The evaluation's questions are of this kind.
 */
export const GUIDE_SCENARIOS: Scenario[] = [
  {
    name: 'where is it',
    when: /^(?!.*이 화면).*(어디서|어디에|어느 화면|무슨 화면)/,
    steps: ({ request }) =>
      lookUp<{ pages: { path: string; title: string; text: string }[] }>(
        [{ tool: 'get_wrenfield_guide', input: { query: /쿠폰|캠페인|광고|문의|리포트/.exec(request)?.[0] ?? '' } }],
        ({ pages }) =>
          `이 화면들을 살펴보세요.\n\n${pages.map(({ title, text }) => `- **${title}**: ${text}`).join('\n')}`,
      ),
  },
  {
    name: 'segment preview',
    when: /세그먼트.*미리/,
    steps: lookUp<{ size: number }>(
      [{ tool: 'preview_crm_segment', input: { days: 30, minimumOrders: 2 } }],
      ({ size }) => `최근 30일에 두 번 이상 산 고객은 ${size}명이에요. 저장하지는 않았어요.`,
    ),
  },
  {
    name: 'campaign dry run',
    when: /캠페인.*검증만/,
    steps: () => {
      const campaign = { name: '감사 인사', channel: 'alimtalk', segmentId: 'all', message: '늘 고맙습니다.' }
      const input = { ...campaign, sendAt: `${dayText(today() + 1)}T11:00:00+09:00`, dry_run: true }
      return lookUp<{ audience: number }>(
        [{ tool: 'create_crm_scheduled_campaign', input }],
        ({ audience }) => `이대로 예약하면 ${audience}명에게 가요. 등록하지는 않았어요.`,
      )
    },
  },
  {
    name: 'ad channels',
    when: /광고 채널/,
    steps: ({ request }) =>
      lookUp<{ channels: { channel: string; spend: number; revenue: number }[] }>(
        [SHOPS, { tool: 'get_ad_channel_metrics', input: periodOf(request).input }],
        ({ channels }) =>
          table(
            ['채널', '광고비', '광고 매출'],
            channels.map((one) => [one.channel, won(one.spend), won(one.revenue)]),
          ),
      ),
  },
  {
    name: 'shops',
    when: /쇼핑몰 목록/,
    steps: lookUp<{ shops: { shopName: string }[] }>(
      [SHOPS],
      ({ shops }) => `볼 수 있는 쇼핑몰: ${shops.map(({ shopName }) => shopName).join(', ')}`,
    ),
  },
]

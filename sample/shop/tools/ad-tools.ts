/*
 * Lists the advertising tools, which read figures and change nothing. The summary, campaign and ad
 * set tools take a number of days and start from shop.ads, which yields campaigns with their ad
 * sets. The performance table and the channel metrics take a period, which periodOf turns into
 * bounds for shop.adDays. Tools for the four other channels are built by notConnected and refuse
 * each call.
 */
import { sum } from '../data/figures.js'
import { DAYS, found, PERIOD, periodOf, refuse, type ShopTool } from './tool.js'

const shared = { category: '메타', scope: 'shop:read' } as const
/**
 * The default of 30 applies only when days is missing. A null is converted to 0, and text such as
 * "7" becomes 7.
 */
const daysOf = ({ days = 30 }: Record<string, unknown>) => Number(days)

/** The sample's shops advertise on Meta only, so the tools of the other channels report that nothing is connected. */
const notConnected = (id: string, name: string): ShopTool => ({
  name: `get_${id}_dashboard_summary`,
  title: `${name} 광고 요약`,
  description: `${name} 광고의 비용과 매출을 요약합니다.`,
  category: name,
  scope: 'shop:read',
  properties: PERIOD,
  run() {
    throw refuse(`${name} 광고 계정이 연결되어 있지 않아요. 렌필드의 연동 설정에서 연결해 주세요.`)
  },
})

export const AD_TOOLS: ShopTool[] = [
  {
    ...shared,
    name: 'get_meta_dashboard_summary',
    title: '메타 광고 요약',
    description: '메타 광고의 비용, 클릭, 구매, 매출 합계를 줍니다.',
    properties: DAYS,
    run({ shop, values }) {
      const campaigns = shop.ads(daysOf(values))
      // The sums come back in the order of the field names, so the names on the left must keep the
      // same order.
      const [spend, clicks, purchases, revenue] = (['spend', 'clicks', 'purchases', 'revenue'] as const).map((field) =>
        sum(campaigns, (campaign) => campaign[field]),
      )
      // Return on ad spend, to two decimals: revenue 250,000 on spend 80,000 is 3.125, which
      // becomes 3.13. The floor of 1 keeps a period without spend from dividing by zero.
      const data = { spend, clicks, purchases, revenue, roas: Math.round((revenue! / Math.max(1, spend!)) * 100) / 100 }
      return { message: `메타 광고 최근 ${daysOf(values)}일 요약이에요.`, data }
    },
  },
  {
    ...shared,
    name: 'list_meta_campaigns',
    title: '메타 캠페인 목록',
    description: '메타 광고 캠페인과 성과를 줍니다.',
    properties: DAYS,
    run({ shop, values }) {
      // Takes out the ad sets and daily figures to keep the list short; get_meta_campaign returns
      // them for one campaign.
      const campaigns = shop.ads(daysOf(values)).map(({ adSets, daily, ...campaign }) => campaign)
      return { message: `메타 캠페인 ${campaigns.length}개예요.`, data: { campaigns } }
    },
  },
  {
    ...shared,
    name: 'get_meta_campaign',
    title: '메타 캠페인 조회',
    description: '캠페인 하나를 광고 세트와 날짜별 성과까지 봅니다.',
    properties: { ...DAYS, id: { type: 'integer' } },
    required: ['id'],
    run({ shop, values }) {
      // The comparison is strict and id is not converted, so the text "7" does not match the
      // number 7.
      const campaign = shop.ads(daysOf(values)).find(({ id }) => id === values.id)
      return { message: '메타 캠페인이에요.', data: { campaign: found(campaign, '메타 캠페인을') } }
    },
  },
  {
    ...shared,
    name: 'list_meta_adsets',
    title: '메타 광고 세트 목록',
    description: '모든 광고 세트의 대상, 예산, 성과를 줍니다.',
    properties: DAYS,
    run({ shop, values }) {
      // Flattens the campaigns into one list and puts the campaign's name on each ad set, since
      // the nesting that showed the owner is gone.
      const adSets = shop
        .ads(daysOf(values))
        .flatMap(({ name: campaign, adSets }) => adSets.map((adSet) => ({ campaign, ...adSet })))
      return { message: `광고 세트 ${adSets.length}개예요.`, data: { adSets } }
    },
  },
  {
    ...shared,
    name: 'get_meta_campaign_performance_table',
    title: '메타 성과 상세 표',
    description: '광고 세트와 날짜마다 한 줄인 상세 성과 표를 줍니다.',
    properties: PERIOD,
    run(call) {
      const { from, to, text } = periodOf(call)
      return { message: `${text} 메타 성과 표예요.`, data: { rows: call.shop.adDays(from, to) } }
    },
  },
  {
    ...shared,
    name: 'get_ad_channel_metrics',
    title: '광고 채널별 성과',
    description: '연결된 광고 채널마다 비용과 매출을 줍니다.',
    properties: PERIOD,
    run(call) {
      const { from, to, text } = periodOf(call)
      const days = call.shop.adDays(from, to)
      // Adds up the daily rows into a single channel. The result is still a list, so its form does
      // not depend on the number of channels.
      const meta = {
        channel: '메타',
        spend: sum(days, ({ spend }) => spend),
        revenue: sum(days, ({ revenue }) => revenue),
      }
      return { message: `${text} 광고 채널별 성과예요.`, data: { channels: [meta] } }
    },
  },
  notConnected('google', '구글'),
  notConnected('naver', '네이버'),
  notConnected('kakao_moment', '카카오모먼트'),
  notConnected('tiktok', '틱톡'),
]

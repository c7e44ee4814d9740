/*
 * Builds the tools for the shop list, the screen guide, the overview, the reports, profitability
 * and the work inbox. The four report tools are generated from one table when the module loads and
 * spread into the exported list, so they share a single run. The tools that take a period check it
 * with periodOf before they read shop data. Only the tool that finishes an inbox signal asks for
 * the write scope.
 */
import { dayText } from '../data/calendar.js'
import { sum } from '../data/figures.js'
import { DAYS, PERIOD, periodOf, refuse, type ShopTool } from './tool.js'

/**
 * get_wrenfield_guide compares path exactly and searches title and text for words, so a word
 * missing from both cannot lead to the page.
 */
const GUIDE = [
  { path: '/dashboard', title: '홈', text: '매출, 주문, 쿠폰, 광고를 한눈에 보고 기간을 7일·30일·90일로 바꿔요.' },
  { path: '/orders', title: '주문', text: '들어온 주문을 날짜, 고객, 상품으로 찾고 새 주문 알림을 정해요.' },
  {
    path: '/crm/campaigns',
    title: '캠페인',
    text: '알림톡·문자·이메일을 쓰고 예약해요. 새 캠페인은 오른쪽 위 단추로 만들어요.',
  },
  { path: '/crm/coupons', title: '쿠폰', text: '쿠폰을 만들고 사용 현황을 봐요.' },
  { path: '/crm/messages', title: '메시지', text: '고객 문의를 읽고 답장해요.' },
  { path: '/dashboard/meta', title: '광고', text: '메타 광고 캠페인과 광고 세트의 비용과 매출을 봐요.' },
  { path: '/creatives', title: '소재함', text: '메시지와 광고에 쓸 그림과 영상을 모아 봐요.' },
  { path: '/video', title: '영상 편집', text: '상품 영상을 다듬어요.' },
  { path: '/reports', title: '리포트', text: '매출·상품·쿠폰·광고 표를 날짜별로 보고 CSV로 내려받아요.' },
]
/**
 * The kind goes to the shop's report function as it stands, while name becomes the public name of
 * the tool.
 */
const REPORTS = [
  { kind: 'sales', name: 'get_sales_report', title: '매출 리포트' },
  { kind: 'products', name: 'get_product_report', title: '상품 리포트' },
  { kind: 'coupons', name: 'get_coupon_report', title: '쿠폰 리포트' },
  { kind: 'ads', name: 'get_ad_report', title: '광고 리포트' },
]

/**
 * Only the sales report offers a unit. For the other kinds the condition is false, and spreading
 * false adds no property.
 */
const reports = REPORTS.map(
  ({ kind, name, title }): ShopTool => ({
    name,
    title,
    description: `렌필드 리포트 화면과 같은 ${title} 표와 합계를 줍니다.`,
    category: '리포트',
    scope: 'shop:read',
    properties: {
      ...PERIOD,
      ...(kind === 'sales' && { unit: { type: 'string', enum: ['day', 'week', 'month'], description: '묶을 단위' } }),
    },
    run(call) {
      const { from, to, text } = periodOf(call)
      // periodOf returns day numbers, but the report takes its dates as text.
      const days = { from: dayText(from), to: dayText(to) }
      const result = call.shop.reports.report({ kind, unit: call.values.unit, ...days })
      if (!result.ok) throw refuse(result.error)
      const { columns, rows, totals } = result.report
      // Cells are matched to columns by position: columns a and b with the cells [1, 2] become {
      // a: 1, b: 2 }. Rows and totals must therefore keep the column order, and column names must
      // be unique, or the later cell replaces the earlier one.
      const named = (cells: typeof totals) => Object.fromEntries(columns.map(({ name }, place) => [name, cells[place]]))
      return { message: `${text} ${title}예요.`, data: { period: text, rows: rows.map(named), totals: named(totals) } }
    },
  }),
)

/** The member's shops, where things are in the web app, its reports and its work inbox. */
export const SHOP_TOOLS: ShopTool[] = [
  {
    name: 'list_accessible_shops',
    title: '접근 가능한 쇼핑몰 목록',
    description: '로그인한 사용자가 볼 수 있는 쇼핑몰을 알려 줍니다.',
    category: '쇼핑몰',
    scope: 'shop:read',
    needsNoShop: true,
    // The tool takes no target shop, yet the call still carries one; it serves only to mark the
    // current entry.
    run({ shops, member, shop }) {
      const list = shops.shopsOf(member.id).map(({ id, koreanName, kind }) => {
        return { tenantId: id, shopName: koreanName, kind, current: id === shop.shop.id }
      })
      return { message: `쇼핑몰 ${list.length}곳을 볼 수 있어요.`, data: { shops: list } }
    },
  },
  {
    name: 'get_wrenfield_guide',
    title: '렌필드 화면 안내',
    description: '기능, 화면, 설정이 어디에 있는지 알려 줍니다. 현재 화면은 path로 물어보세요.',
    category: '쇼핑몰',
    scope: 'shop:read',
    needsNoShop: true,
    properties: {
      path: { type: 'string', description: '화면 경로. 예: /crm/coupons' },
      query: { type: 'string', description: '찾는 기능' },
    },
    run({ values: { path, query = '' } }) {
      // Filtering drops the empty pieces that spaces at either end leave behind. Without a query
      // no words remain, and every page fits.
      const words = String(query).split(/\s+/).filter(Boolean)
      // A path takes precedence, and the query is then ignored. Otherwise each word must occur:
      // "쿠폰 현황" finds only the coupon page, since the other pages that mention coupons lack the
      // second word.
      const fits = (page: (typeof GUIDE)[number]) =>
        path === undefined ? words.every((word) => `${page.title} ${page.text}`.includes(word)) : page.path === path
      const pages = GUIDE.filter(fits)
      // With no match the whole guide is returned, so the agent can still look for the page
      // itself; the message then reports 0 found.
      return { message: `안내 ${pages.length}건을 찾았어요.`, data: { pages: pages.length > 0 ? pages : GUIDE } }
    },
  },
  {
    name: 'get_shop_overview',
    title: '쇼핑몰 현황 요약',
    description: '홈 화면과 같은 매출, 주문, 쿠폰, 광고 합계와 이전 기간 값을 줍니다.',
    category: '리포트',
    scope: 'shop:read',
    properties: DAYS,
    run({ shop, values: { days = 30 } }) {
      // Takes the two daily series out, so the answer holds just the remaining fields of the
      // overview.
      const { daily, previousDaily, ...overview } = shop.reports.overview(Number(days))
      return { message: `${shop.shop.koreanName}의 최근 ${days}일 현황이에요.`, data: overview }
    },
  },
  ...reports,
  {
    name: 'analyze_home_profitability',
    title: '수익성 종합 분석',
    description: '매출, 할인, 광고비를 모아 수익성을 따집니다. 외부 정산 자료를 기다리므로 몇 초 걸립니다.',
    category: '매출 분석',
    scope: 'shop:read',
    properties: PERIOD,
    async run(call) {
      const { from, to, text } = periodOf(call)
      // Comes after periodOf, so a wrong period is refused without the wait.
      await call.waitForExternalServer()
      const orders = call.shop.orders(from, to)
      const revenue = sum(orders, ({ total }) => total)
      const discount = sum(orders, ({ discount }) => discount)
      const adSpend = sum(call.shop.adDays(from, to), ({ spend }) => spend)
      // The discount is reported but not subtracted: revenue 500,000 and ad spend 120,000 leave
      // 380,000, whatever the discount.
      const data = { period: text, revenue, discount, adSpend, left: revenue - adSpend }
      return { message: `${text} 수익성을 따져 봤어요.`, data }
    },
  },
  {
    name: 'list_work_inbox_signals',
    title: '오늘 할 일 목록',
    description: '쇼핑몰에서 살펴봐야 할 일을 급한 순서로 줍니다.',
    category: '쇼핑몰',
    scope: 'shop:read',
    run: ({ shop }) => ({ message: '오늘 할 일이에요.', data: { signals: shop.signals.list() } }),
  },
  {
    name: 'complete_work_inbox_signal',
    title: '할 일 마치기',
    description: '할 일을 마친 것으로 표시합니다.',
    category: '쇼핑몰',
    scope: 'shop:write',
    properties: { id: { type: 'integer' } },
    required: ['id'],
    run({ shop, values: { id } }) {
      // A falsy result from finish becomes a refusal, so the success message is reached only when
      // the signal was marked.
      if (!shop.signals.finish(Number(id))) throw refuse('할 일을 찾지 못했어요.')
      return { message: '할 일을 마쳤어요.', data: { id } }
    },
  },
]

/*
 * Builds the home page from two requests: the figures of a period with those of the period before,
 * and the open signals of the work inbox. The helpers at the top each build one piece, and
 * showOverview places them and draws the charts from the same daily entries. The period comes from
 * the query, and choosing another goes through choose. Marking a signal as done is the one thing
 * written to the server here.
 */
import type { Figures, Overview, Signal } from '../../data/records.js'
import { sparkline, trendChart } from './chart.js'
import { el, icon } from './element.js'
import { day, number, percent, ratio, shortWon, won } from './format.js'
import { attempt, card, empty, heading, periods, ranking } from './parts.js'
import { read, write } from './requests.js'
import type { View } from './router.js'

/**
 * Compares a figure with the period before, where 0 leaves nothing to divide by and gets a text of
 * its own. Multiplying by 1000, rounding and dividing by 10 keeps one decimal: 1,234 after 1,000
 * gives 0.234, then 234, then +23.4%.
 */
function change(now: number, before: number) {
  if (before === 0) return el('small', {}, '지난 기간 기록 없음')
  const share = Math.round(((now - before) / before) * 1000) / 10
  // Judged after rounding, so 10,001 after 10,000 counts as 0% and gets neither look. A minus sign
  // comes with the number, while the plus has to be added.
  const look = share > 0 ? 'up' : share < 0 ? 'down' : ''
  return el('small', { class: look }, el('b', {}, `${share > 0 ? '+' : ''}${share}%`), ' 지난 기간보다')
}

/**
 * The sparkline leaves out the last entry of shape. The period runs up to today, so that entry
 * stands for a day that is not over and would look like a drop.
 */
function figure(name: string, text: string, difference: Node, shape: number[], href: string) {
  return el(
    'a',
    { class: 'figure', href },
    el('span', {}, name),
    el('strong', {}, text),
    difference,
    sparkline(shape.slice(0, -1)),
  )
}

function inbox(signals: Signal[]) {
  const list = el('ul', { class: 'inbox', 'aria-label': '챙길 일' })
  for (const { id, title, summary, actions, priority } of signals) {
    // A priority of exactly 70 is already urgent.
    const line = el('li', { class: priority >= 70 ? 'urgent' : '' })
    // The line goes away only after the server has accepted the write; on failure it stays and
    // attempt shows the message. Each pass of the loop has its own id and line, so a button
    // removes just its own entry.
    const finish = attempt(async () => {
      await write(`/api/work-inbox/signals/${id}/done`)
      line.remove()
    })
    // Only the first action gets a link. Each signal must bring at least one, because the link
    // reads its href and label without a check.
    const [action] = actions
    line.append(
      el('div', {}, el('b', {}, title), el('span', {}, summary)),
      el('a', { class: 'button small', href: action!.href }, action!.label),
      el(
        'button',
        { class: 'button quiet small', 'aria-label': `${title} 챙겼어요`, title: '챙겼어요', click: finish },
        icon('check'),
      ),
    )
    list.append(line)
  }
  return list
}

export const showOverview: View = async ({ query, signal, choose }) => {
  // Kept as text: it goes into the request and is compared with the values of the period buttons,
  // of which 30 is pressed by default.
  const days = query.get('days') ?? '30'
  // The requests run side by side, and the page appears only when both have succeeded.
  const [overview, { items }] = await Promise.all([
    read<Overview>(`/api/overview?days=${encodeURIComponent(days)}`, signal),
    read<{ items: Signal[] }>('/api/work-inbox/signals?status=open', signal),
  ])
  const { totals, previous, daily, previousDaily, products, coupons, sources } = overview
  // The dates and the results of valuesOf come from the same array, so equal positions mean the
  // same day. The earlier period is passed to the chart as bare values under these dates, so it
  // can be matched by position only.
  const dates = daily.map((entry) => entry.day)
  const valuesOf = (name: keyof Figures) => daily.map((entry) => entry[name])
  // Without ad spending this is 0 instead of a division by zero, and change then reports that the
  // earlier period has no record. A return of 3 after 2 shows as +50%. The figure's main text uses
  // ratio instead, which shows a dash when nothing was spent.
  const roas = (figures: Figures) => (figures.adSpend > 0 ? figures.adRevenue / figures.adSpend : 0)

  return {
    title: '홈',
    content: [
      heading(
        '홈',
        `${day(overview.from)}부터 오늘까지`,
        periods(days, (value) => choose('days', value)),
      ),
      ...(items.length > 0 ? [inbox(items)] : []),
      el(
        'div',
        { class: 'figures' },
        figure('매출', won(totals.revenue), change(totals.revenue, previous.revenue), valuesOf('revenue'), '/reports'),
        figure(
          '주문',
          `${number(totals.orders)}건`,
          change(totals.orders, previous.orders),
          valuesOf('orders'),
          '/reports',
        ),
        figure(
          '쿠폰 사용',
          `${number(totals.couponUses)}장`,
          change(totals.couponUses, previous.couponUses),
          valuesOf('couponUses'),
          '/crm/coupons',
        ),
        figure(
          '광고 ROAS',
          ratio(totals.adRevenue, totals.adSpend),
          change(roas(totals), roas(previous)),
          daily.map(roas),
          '/dashboard/meta',
        ),
      ),
      card(
        '매출 흐름',
        null,
        trendChart({
          label: '날짜별 매출',
          days: dates,
          isRunning: true,
          series: [
            { name: '이번 기간', values: valuesOf('revenue'), look: 'main' },
            { name: '지난 기간', values: previousDaily.map(({ revenue }) => revenue), look: 'soft' },
          ],
          text: won,
          edgeText: shortWon,
          height: 250,
        }),
      ),
      el(
        'div',
        { class: 'columns' },
        card(
          '쿠폰 사용',
          el('a', { href: '/crm/coupons' }, '쿠폰 모두 보기'),
          trendChart({
            label: '날짜별 쿠폰 사용',
            days: dates,
            isRunning: true,
            series: [{ name: '사용한 쿠폰', values: valuesOf('couponUses'), look: 'bars' }],
            // The full text carries the unit, while the chart's edge gets the bare number.
            text: (value) => `${number(value)}장`,
            edgeText: (value) => number(value),
            height: 150,
          }),
          coupons.length > 0
            ? ranking(
                coupons.map(({ name, uses, revenue }) => ({
                  name,
                  value: revenue,
                  text: won(revenue),
                  note: `${number(uses)}장`,
                })),
              )
            : empty('쓰인 쿠폰이 없어요', '이 기간에는 쿠폰을 쓴 주문이 없어요.'),
        ),
        card(
          '광고 성과',
          el('a', { href: '/dashboard/meta' }, '광고 모두 보기'),
          trendChart({
            label: '날짜별 광고 매출과 광고비',
            days: dates,
            isRunning: true,
            series: [
              { name: '광고 매출', values: valuesOf('adRevenue'), look: 'main' },
              { name: '광고비', values: valuesOf('adSpend'), look: 'second' },
            ],
            text: won,
            edgeText: shortWon,
            height: 150,
          }),
          el(
            'dl',
            { class: 'facts' },
            el('dt', {}, '광고비'),
            el('dd', {}, won(totals.adSpend)),
            el('dt', {}, '광고 매출'),
            el('dd', {}, won(totals.adRevenue)),
            el('dt', {}, '전체 매출에서'),
            el('dd', {}, percent(totals.adRevenue, totals.revenue)),
          ),
        ),
        card(
          '많이 팔린 상품',
          null,
          ranking(
            products.map(({ name, quantity, revenue }) => ({
              name,
              value: revenue,
              text: won(revenue),
              note: `${number(quantity)}개`,
            })),
          ),
        ),
        card(
          '어디에서 왔나요',
          null,
          ranking(
            sources.map(({ name, orders, revenue }) => ({
              name,
              value: revenue,
              text: won(revenue),
              note: `${number(orders)}건`,
            })),
          ),
        ),
      ),
    ],
  }
}

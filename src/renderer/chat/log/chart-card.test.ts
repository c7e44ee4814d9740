/*
 * Pins the markup of the chart functions as plain strings, without a DOM. Small builders make the
 * input, and two helpers read tag counts and label texts back out of the markup. No case passes a
 * width, so the expected coordinates and label cuts rest on the default of 320.
 */
import { expect, it } from 'vitest'
import { chartFromJson, renderChart } from './chart-card.js'

/**
 * `orientation` is no known field: it is dropped, and the chart is drawn all the same.
 */
const bars = {
  type: 'bar',
  title: '채널별 광고비',
  unit: '만원',
  labels: ['메타', '구글'],
  series: [{ data: [1240, 620] }],
  orientation: 'vertical',
}
const weeks = ['8/10', '8/17', '8/24', '8/31']
const line = (data: (number | null)[], labels = data.map((_, index) => `${index + 1}일`)) => ({
  type: 'line',
  labels,
  series: [{ data }],
})
/**
 * A null chart counts as 0 tags, so an expected 0 alone doesn't prove that anything was drawn.
 */
const count = (html: string | null, tag: string) => (html ?? '').split(`<${tag} `).length - 1
const texts = (html: string | null, kind: string) =>
  [...(html ?? '').matchAll(new RegExp(`<text class="${kind}"[^>]*>([^<]*)<`, 'g'))].map(([, text]) => text)

// The label column takes 2 × 12 + 4 = 28 and the value column 31 + 8 = 39, which leaves 320 - 36 -
// 39 = 245 for the largest bar; 620 of 1240 gets half, 122.5.
it('draws bars to scale', () => {
  expect(renderChart(bars)).toBe(
    '<figure class="chart"><figcaption><span class="title">채널별 광고비</span><span class="unit">만원</span></figcaption>' +
      '<svg viewBox="0 0 320 50" width="100%" role="img" aria-label="채널별 광고비">' +
      '<text class="cl" x="28" y="9" text-anchor="end" dominant-baseline="central">메타</text>' +
      '<rect class="s0" x="36" y="2" width="245" height="14" rx="2"/>' +
      '<text class="vl" x="285" y="9" dominant-baseline="central">1,240</text>' +
      '<text class="cl" x="28" y="33" text-anchor="end" dominant-baseline="central">구글</text>' +
      '<rect class="s0" x="36" y="26" width="122.5" height="14" rx="2"/>' +
      '<text class="vl" x="162.5" y="33" dominant-baseline="central">620</text></svg></figure>',
  )
})

it('draws lines with their gaps, marks and a readable scale', () => {
  const two = renderChart({
    ...line([1, 2, 3, 4], weeks),
    series: [{ name: '앱', data: [1, 2, 3, 4] }, { data: [4, 3, 2, 1] }],
  })
  expect([count(two, 'polyline'), count(two, 'circle'), two?.includes('계열 2'), texts(two, 'xl')]).toEqual([
    2,
    8,
    true,
    weeks,
  ])
  // The gap at index 9 leaves two runs, and more than 12 points get no circles.
  const month = renderChart(line(Array.from({ length: 30 }, (_, index) => (index === 9 ? null : index))))
  expect([count(month, 'polyline'), count(month, 'circle'), texts(month, 'xl').at(-1)]).toEqual([2, 0, '30일'])
  // A lone value makes a run of one point, which no polyline can show, so it keeps its circle.
  const oneDay = renderChart(line(Array.from({ length: 30 }, (_, index) => (index === 9 ? 40 : null))))
  expect([count(oneDay, 'polyline'), count(oneDay, 'circle')]).toEqual([0, 1])
})

it('tells small values and names that begin alike apart', () => {
  const sizes = ['50ml', '100ml', '200ml'].map((size) => `[1+1 기획] 히알루론산 수분 크림 ${size}`)
  const chart = renderChart({ type: 'bar', labels: sizes, series: [{ data: [0.0042, 0.126, 1234.5] }] })
  expect(texts(chart, 'vl')).toEqual(['0.0042', '0.13', '1,234.5'])
  // Cut at their ends, all three would read the same, so the middle goes. The end may fill half
  // the room, and the longer "100ml" leaves one letter less for the beginning.
  expect(texts(chart, 'cl')).toEqual(['[1+1 기획…림 50ml', '[1+1 기…림 100ml', '[1+1 기…림 200ml'])
})

// The scale starts at zero unless the values span less than half the highest: 2.9 to 3.4 keeps its
// low end, 1 to 10 doesn't.
it.each([
  [[2_500_000, 900_000, 100_000], '0 1,000,000 2,000,000 3,000,000'],
  [[3.1, 3.4, 2.9], '2.9 3 3.1 3.2 3.3 3.4'],
  [[1, 10], '0 2 4 6 8 10'],
  [[-5, 19], '-10 0 10 20'],
  [[0, 0], '0 0.2 0.4 0.6 0.8 1'],
  [[0.011, 0.017], '0.01 0.012 0.014 0.016 0.018'],
])('a line through %j has one line at each step: %s', (data, scale) => {
  expect(texts(renderChart(line(data)), 'yl').join(' ')).toBe(scale)
})

// With 8 points, 7 intervals don't divide evenly by 6, 5, 4 or 3, and an uneven split needs at
// least three intervals per gap, so two gaps remain.
it.each([
  [7, '1 2 3 4 5 6 7'],
  [8, '1 5 8'],
  [13, '1 3 5 7 9 11 13'],
  [30, '1 6 11 16 20 25 30'],
])('labels %i points at equal distances: %s', (points, labels) => {
  const numbers = Array.from({ length: points }, (_, index) => index + 1)
  expect(texts(renderChart(line(numbers, numbers.map(String))), 'xl').join(' ')).toBe(labels)
})

it('shows texts as text', () => {
  const html = renderChart({ ...bars, title: '<img src=x onerror="a">', labels: ['<b>', "'&"] })
  expect(html).not.toMatch(/<img|<b>/)
})

it.each([
  ['another kind', { ...bars, type: 'pie' }],
  ['missing data', { ...bars, series: [{ data: [1] }] }],
  ['a bar below zero', { ...bars, series: [{ data: [1, -1] }] }],
  ['a text for a number', { ...bars, series: [{ data: [1, '2'] }] }],
  ['no number at all', { ...bars, series: [{ data: [null, null] }] }],
  ['no labels', { ...bars, labels: [], series: [{ data: [] }] }],
  ['too many series', { ...bars, series: Array(5).fill(bars.series[0]) }],
  ['a bare text', 'bar'],
])('leaves %s to be read as code', (_, data) => {
  // The first 60 characters are JSON that breaks off, as in an answer still arriving: the parse
  // error must become null.
  expect([chartFromJson(JSON.stringify(data)), chartFromJson(JSON.stringify(bars).slice(0, 60))]).toEqual([null, null])
})

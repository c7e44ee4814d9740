import { onDemand } from '../../../shared/on-demand.js'
import { isRecord } from '../../../shared/read-value.js'
import { escapeHtml } from '../../shared/escape-html.js'

/** Draws the charts in agents' answers. The agent provides the type and the data; the app provides the look. */

export const MAX_LABELS = 200
export const MAX_SERIES = 4
const MARKER_MAX_POINTS = 12
const MAX_X_LABELS = 7
/** Horizontal lines behind a line chart. */
const MAX_LINES = 6
const DEFAULT_WIDTH = 320
const MIN_WIDTH = 160
const FONT = 12
const SMALL_FONT = 11
const GAP = 8
const LABEL_GAP = 4

export interface ChartSpec {
  type: 'bar' | 'line'
  title: string
  unit: string
  labels: string[]
  series: { name: string; data: (number | null)[] }[]
}

const asText = (value: unknown): string => {
  if (value === null || value === undefined) return ''
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}
const isNumber = (value: unknown): value is number => typeof value === 'number'

/** Validates a chart description. Returns null when any part of it breaks a rule. */
export function normalizeChart(value: unknown): ChartSpec | null {
  if (!isRecord(value) || (value.type !== 'bar' && value.type !== 'line')) return null
  const { type, title, unit, labels, series } = value
  if (!Array.isArray(labels) || labels.length === 0 || labels.length > MAX_LABELS) return null
  if (!Array.isArray(series) || series.length === 0 || series.length > MAX_SERIES) return null
  const lowest = type === 'bar' ? 0 : Number.NEGATIVE_INFINITY
  const isCell = (value: unknown) => value === null || (Number.isFinite(value) && Number(value) >= lowest)
  const isSeries = (one: unknown) =>
    isRecord(one) && Array.isArray(one.data) && one.data.length === labels.length && one.data.every(isCell)
  if (!series.every(isSeries) || !series.some(({ data }) => data.some(isNumber))) return null
  return {
    type,
    title: asText(title),
    unit: asText(unit),
    labels: labels.map(asText),
    series: series.map(({ name, data }) => ({ name: asText(name), data })),
  }
}

const MAX_DECIMALS = 20
const numberFormat = (decimals: number) =>
  new Intl.NumberFormat('ko-KR', { maximumFractionDigits: decimals, signDisplay: 'negative' })
const korean = onDemand(() => numberFormat(2))
/** Small values keep two digits that aren't zero: a rate of 0.0042 must not read 0. */
const smallKorean = onDemand(
  () => new Intl.NumberFormat('ko-KR', { maximumSignificantDigits: 2, signDisplay: 'negative' }),
)
const formatted = (value: number) => (Math.abs(value) < 0.1 ? smallKorean() : korean()).format(value)
/** Formats a coordinate. */
const at = (value: number) => String(Math.round(value * 10) / 10)

/** Estimates a text's width, close enough for columns: East Asian letters fill a square, others about half of it. */
const widthOf = (text: string, font: number) =>
  [...text].reduce((width, character) => width + (character.charCodeAt(0) > 0x2e7f ? font : 0.56 * font), 0)
const widest = (texts: readonly string[], font: number) => Math.max(...texts.map((text) => widthOf(text, font)))

function clipped(text: string, room: number): string {
  if (widthOf(text, FONT) <= room) return text
  let kept = ''
  for (const character of text) {
    if (kept && widthOf(`${kept}${character}…`, FONT) > room) break
    kept += character
  }
  return `${kept}…`
}

/** Names that differ only at their ends, like sizes of one product, lose their middles instead. */
function clippedNames(names: readonly string[], room: number): string[] {
  const clippedEnds = names.map((name) => clipped(name, room))
  if (new Set(clippedEnds).size === new Set(names).size) return clippedEnds
  return names.map((name) => {
    if (widthOf(name, FONT) <= room) return name
    let end = ''
    for (const character of [...name].reverse()) {
      if (widthOf(character + end, FONT) > room / 2) break
      end = character + end
    }
    return clipped(name, room - widthOf(end, FONT)) + end
  })
}

const written = (kind: string, x: number, y: number, text: string, anchor?: 'middle' | 'end') =>
  `<text class="${kind}" x="${at(x)}" y="${at(y)}"${anchor ? ` text-anchor="${anchor}"` : ''}${
    kind === 'xl' ? '' : ' dominant-baseline="central"'
  }>${escapeHtml(text)}</text>`

interface Drawing {
  height: number
  shapes: string[]
}

/** Bars are horizontal: long names, and many of them, only make the chart taller. */
function drawBars({ labels, series }: ChartSpec, width: number): Drawing {
  const values = series.flatMap(({ data }) => data.filter(isNumber))
  const largest = Math.max(...values)
  const labelColumn = Math.min(Math.ceil(0.36 * width), Math.ceil(widest(labels, FONT)) + 4)
  const valueColumn = Math.ceil(widest(values.map(formatted), SMALL_FONT)) + GAP
  const left = labelColumn + GAP
  const longest = Math.max(20, width - left - valueColumn)
  const bar = series.length === 1 ? 14 : 10
  const group = series.length * bar + (series.length - 1) * 2 + 10
  const names = clippedNames(labels, labelColumn - 4)
  const shapes = names.flatMap((name, row) => {
    const top = 2 + row * group
    const bars = series.flatMap(({ data }, index) => {
      const value = data[row]
      if (!isNumber(value)) return []
      const y = top + index * (bar + 2)
      const length = largest === 0 ? 0 : (value / largest) * longest
      return [
        `<rect class="s${index}" x="${at(left)}" y="${at(y)}" width="${at(length)}" height="${bar}" rx="2"/>`,
        written('vl', left + length + 4, y + bar / 2, formatted(value)),
      ]
    })
    return [written('cl', labelColumn, top + (group - 10) / 2, name, 'end'), ...bars]
  })
  return { height: labels.length * group + 2, shapes }
}

/**
 * From the lowest to the highest value in round steps, with a line at each. A line needs no zero below it, or its trend
 * would look flat.
 */
function scaleOf(values: readonly number[]) {
  let low = Math.min(...values)
  let high = Math.max(...values)
  if (!(low >= 0 && high - low < high / 2)) low = Math.min(0, low)
  if (high === low) high = low + 1
  const power = 10 ** Math.floor(Math.log10((high - low) / 2))
  // 0.3 / 0.1 is a little less than 3.
  const stepsTo = (step: number) => [Math.floor(low / step + 1e-9), Math.ceil(high / step - 1e-9)] as const
  const isCalm = (step: number) => stepsTo(step)[1] - stepsTo(step)[0] < MAX_LINES
  const step = [power, 2 * power].find(isCalm) ?? 5 * power
  const [first, last] = stepsTo(step)
  const ticks = Array.from({ length: last - first + 1 }, (_, index) => (first + index) * step)
  const { format } = numberFormat(Math.min(MAX_DECIMALS, Math.max(2, -Math.floor(Math.log10(step)))))
  return { low: first * step, high: last * step, ticks: ticks.map((value) => ({ value, text: format(value) })) }
}

/** Splits a line at its empty cells. */
function runsOf(points: ([number, number] | null)[]): [number, number][][] {
  const runs: [number, number][][] = [[]]
  for (const point of points) {
    if (point) runs.at(-1)?.push(point)
    else runs.push([])
  }
  return runs
}

/** The labels below a line: the first, the last, and as many between them as fit at equal distances. */
function placesOf(labels: readonly string[], xOf: (index: number) => number) {
  const last = labels.length - 1
  const spansOf = (gaps: number) =>
    Array.from({ length: gaps + 1 }, (_, index) => {
      const place = Math.round((index * last) / Math.max(1, gaps))
      const anchor = last > 0 && place === 0 ? undefined : last > 0 && place === last ? 'end' : 'middle'
      const width = widthOf(labels[place]!, SMALL_FONT)
      const left = xOf(place) - (anchor === 'end' ? width : anchor ? width / 2 : 0)
      return { place, anchor, left, right: left + width } as const
    })
  for (let gaps = Math.min(last, MAX_X_LABELS - 1); gaps > 1; gaps--) {
    // Over many points, a difference of one can't be seen.
    if (last % gaps !== 0 && last < 3 * gaps) continue
    const spans = spansOf(gaps)
    if (spans.every(({ left }, index) => index === 0 || left >= spans[index - 1]!.right + LABEL_GAP)) return spans
  }
  return spansOf(Math.min(last, 1))
}

function drawLines({ labels, series }: ChartSpec, width: number): Drawing {
  const { low, high, ticks } = scaleOf(series.flatMap(({ data }) => data.filter(isNumber)))
  const tickColumn =
    Math.ceil(
      widest(
        ticks.map(({ text }) => text),
        SMALL_FONT,
      ),
    ) + 6
  const [left, right, top, bottom] = [tickColumn + 4, width - GAP, 8, 146]
  const last = labels.length - 1
  const xOf = (index: number) => (last === 0 ? (left + right) / 2 : left + (index * (right - left)) / last)
  const yOf = (value: number) => bottom - ((value - low) / (high - low)) * (bottom - top)

  const grid = ticks.flatMap(({ value, text }) => [
    `<line class="grid" x1="${at(left)}" y1="${at(yOf(value))}" x2="${at(right)}" y2="${at(yOf(value))}"/>`,
    written('yl', tickColumn, yOf(value), text, 'end'),
  ])
  const lines = series.flatMap(({ data }, index) => {
    const points = data.map((value, position): [number, number] | null =>
      isNumber(value) ? [xOf(position), yOf(value)] : null,
    )
    const runs = runsOf(points)
    const drawn = runs
      .filter((run) => run.length > 1)
      .map((run) => `<polyline class="s${index}" points="${run.map(([x, y]) => `${at(x)},${at(y)}`).join(' ')}"/>`)
    // A value between two gaps has no line that would show it.
    const markers = (labels.length > MARKER_MAX_POINTS ? runs.filter((run) => run.length === 1) : runs).flat()
    return [...drawn, ...markers.map(([x, y]) => `<circle class="s${index}" cx="${at(x)}" cy="${at(y)}" r="3"/>`)]
  })
  const names = placesOf(labels, xOf).map(({ place, anchor }) => written('xl', xOf(place), 164, labels[place]!, anchor))
  return { height: 170, shapes: [...grid, ...lines, ...names] }
}

function caption({ title, unit, series }: ChartSpec): string {
  const keys = series.map(
    ({ name }, index) => `<span class="key s${index}">${escapeHtml(name) || `계열 ${index + 1}`}</span>`,
  )
  if (!title && !unit && keys.length === 1) return ''
  return [
    `<figcaption><span class="title">${escapeHtml(title)}</span>`,
    unit && `<span class="unit">${escapeHtml(unit)}</span>`,
    keys.length > 1 && `<span class="legend">${keys.join('')}</span>`,
    '</figcaption>',
  ]
    .filter(Boolean)
    .join('')
}

/** Returns the chart as markup, or null when the value describes none. */
export function renderChart(value: unknown, { width }: { width?: number } = {}): string | null {
  const chart = normalizeChart(value)
  if (!chart) return null
  const room = Math.max(MIN_WIDTH, Math.floor(Number(width) || DEFAULT_WIDTH))
  const { height, shapes } = (chart.type === 'bar' ? drawBars : drawLines)(chart, room)
  const name = escapeHtml(chart.title) || (chart.type === 'bar' ? '막대 차트' : '선 차트')
  return `<figure class="chart">${caption(chart)}<svg viewBox="0 0 ${room} ${height}" width="100%" role="img" aria-label="${name}">${shapes.join('')}</svg></figure>`
}

/** Returns the chart of a code block's text, or null while the text is incomplete or no chart. */
export function chartFromJson(text: string | null | undefined, options?: { width?: number }): string | null {
  try {
    return renderChart(JSON.parse(text ?? ''), options)
  } catch {
    return null
  }
}

/*
 * Draws values per day as an SVG chart with a legend and a tip, and a bare small line for tight
 * places. `trendChart` builds its elements once and then works from two shared variables, the
 * measured `width` and the `active` day. A resize sets the width and calls `draw`, which rebuilds
 * the whole drawing; pointer and keys call `mark`, which lays one day's line and dots over it. The
 * scales depend on the width, so nothing is drawn before the frame has one.
 */
import { el, svg } from './element.js'
import { day, shortDay } from './format.js'

export interface Series {
  name: string
  /**
   * One value per day, in the order of `days`. The tip reads a missing one as 0.
   */
  values: number[]
  /** One of the chart colours of the stylesheet. */
  look: 'main' | 'soft' | 'second' | 'bars'
}

/**
 * Pixels kept free around the plot: the left side holds the value labels, the bottom the days.
 */
const EDGE = { top: 12, right: 14, bottom: 24, left: 46 }

/** The next round number above the highest value. Its half, which is also an axis label, is a round number. */
function roundUp(value: number) {
  // The power of ten at or below the value: 1300 gives 1000, so the steps are 1000, 1200, 1600 and
  // on, and the result is 1600.
  const unit = 10 ** Math.floor(Math.log10(Math.max(1, value)))
  const steps = [1, 1.2, 1.6, 2, 2.4, 3, 4, 5, 6, 8, 10].map((step) => Math.round(step * unit))
  // The even test matters for small numbers: for 5 the step 5 is passed over and 6 is taken, whose
  // half is 3.
  return steps.find((step) => step >= value && step % 2 === 0) ?? unit * 10
}

/** Draws values day by day. Pointer and arrow keys show one day's numbers. */
export function trendChart(options: {
  label: string
  days: string[]
  series: Series[]
  text: (value: number) => string
  edgeText: (value: number) => string
  height?: number
  /** The last day isn't over: a line down to its values would look like a fall. */
  isRunning?: boolean
}) {
  const { isRunning = false, label, days, series, text, edgeText, height = 220 } = options
  // The floor of 1 keeps `y` from dividing by zero: a chart of nothing but zeros gets 2 as its
  // top.
  const top = roundUp(Math.max(1, ...series.flatMap(({ values }) => values)))
  const drawing = svg('svg', { height, width: '100%', 'aria-hidden': 'true' })
  const tip = el('div', { class: 'chart-tip', 'aria-live': 'polite' })
  const frame = el(
    'div',
    { class: 'chart', tabindex: 0, role: 'group', 'aria-label': `${label}. 화살표 키로 날짜를 옮겨요.` },
    drawing,
    tip,
  )
  const legend = el('ul', { class: 'legend' }, ...series.map(({ name, look }) => el('li', { class: look }, name)))
  let width = 0
  let active = -1

  // Each day owns an equal slot and is drawn in its middle. At a width of 410 with 7 days a slot
  // is (410 - 46 - 14) / 7 = 50, and the first day stands at 46 + 25 = 71.
  const step = () => (width - EDGE.left - EDGE.right) / days.length
  const x = (index: number) => EDGE.left + step() * (index + 0.5)
  // SVG counts downwards, so the share is turned round: at a height of 220 the top value lies at
  // 12 and zero at 196.
  const y = (value: number) => EDGE.top + (1 - value / top) * (height - EDGE.top - EDGE.bottom)

  function drawSeries({ values, look }: Series) {
    const bottom = y(0)
    if (look === 'bars') {
      const thick = Math.max(1.5, Math.min(18, step() * 0.62))
      return values.map((value, index) => {
        const tall = bottom - y(value)
        return svg('rect', {
          class: 'bars',
          x: x(index) - thick / 2,
          y: y(value),
          width: thick,
          height: tall,
          rx: Math.min(3, thick / 3),
        })
      })
    }
    // A soft line keeps its last value even while the day is running. A single value is kept as
    // well, or there would be no point to draw.
    const whole = isRunning && look !== 'soft' && values.length > 1 ? values.slice(0, -1) : values
    const points = whole.map((value, index) => `${x(index).toFixed(1)} ${y(value).toFixed(1)}`).join(' L ')
    const line = svg('path', { class: `line ${look}`, d: `M ${points}` })
    if (look !== 'main') return [line]
    // The area runs down to the zero line at both ends and comes first, so the line is painted
    // over it.
    return [
      svg('path', { class: 'area', d: `M ${x(0)} ${bottom} L ${points} L ${x(whole.length - 1)} ${bottom} Z` }),
      line,
    ]
  }

  function draw() {
    // Gives each day label about 62 pixels. At a width of 410 that makes room for 5, so 30 days
    // get a label every 6. Counting starts from the last day, which therefore has a label.
    const every = Math.ceil(days.length / Math.max(2, Math.floor((width - EDGE.left) / 62)))
    drawing.replaceChildren(
      ...[0, 0.5, 1].flatMap((part) => [
        svg('line', { class: 'grid', x1: EDGE.left, x2: width - EDGE.right, y1: y(top * part), y2: y(top * part) }),
        svg('text', { x: EDGE.left - 8, y: y(top * part) + 4, 'text-anchor': 'end' }, edgeText(top * part)),
      ]),
      ...days.flatMap((text, index) =>
        (days.length - 1 - index) % every === 0
          ? [svg('text', { x: x(index), y: height - 5, 'text-anchor': 'middle' }, shortDay(text))]
          : [],
      ),
      ...series.flatMap(drawSeries),
    )
    // Replacing the children removed the mark, and its place has changed with the width.
    if (active >= 0) mark(active)
  }

  function mark(index: number) {
    // Clamped, so a pointer in the margin or an arrow key past either end stays on the first or
    // last day.
    active = Math.max(0, Math.min(days.length - 1, index))
    drawing.querySelector('.mark')?.remove()
    drawing.append(
      svg(
        'g',
        { class: 'mark' },
        svg('line', { x1: x(active), x2: x(active), y1: EDGE.top, y2: y(0) }),
        ...series
          .filter(({ look }) => look !== 'bars')
          .map(({ values, look }) => svg('circle', { class: look, cx: x(active), cy: y(values[active] ?? 0), r: 3.5 })),
      ),
    )
    tip.replaceChildren(
      el('b', {}, isRunning && active === days.length - 1 ? '오늘, 지금까지' : day(days[active]!)),
      ...series.map(({ name, values, look }) =>
        el('span', { class: look }, name, el('i', {}, text(values[active] ?? 0))),
      ),
    )
    tip.classList.add('shown')
    // Measured after the text is in, because the text decides the width. The tip stands 12 pixels
    // right of the line, or left of it past the middle: at a width of 400, a tip of 100 for x =
    // 300 starts at 188. The outer limits keep it from starting before the frame or running past
    // its right side.
    tip.style.left = `${Math.max(0, Math.min(width - tip.offsetWidth, x(active) + (x(active) > width / 2 ? -tip.offsetWidth - 12 : 12)))}px`
  }

  function unmark() {
    // -1 means no day is marked, so `draw` adds no mark and the next arrow key starts at the last
    // day.
    active = -1
    drawing.querySelector('.mark')?.remove()
    tip.classList.remove('shown')
  }

  frame.addEventListener('pointermove', (event) => {
    // The reverse of `x`: with slots of 50, a pointer 130 pixels into the frame gives (130 - 46) /
    // 50 = 1.68, which is day 1.
    mark(Math.floor((event.clientX - frame.getBoundingClientRect().left - EDGE.left) / step()))
  })
  frame.addEventListener('pointerleave', unmark)
  frame.addEventListener('blur', unmark)
  frame.addEventListener('keydown', (event) => {
    const move = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    if (!move) return
    event.preventDefault()
    mark(active < 0 ? days.length - 1 : active + move)
  })
  // Observing also reports the size at the start, which brings about the first drawing. A frame
  // without width is skipped.
  new ResizeObserver(() => {
    width = frame.clientWidth
    if (width > 0) draw()
  }).observe(frame)

  return el('figure', {}, legend, frame)
}

/** A small line without numbers, for the shape alone. */
export function sparkline(values: number[]) {
  const top = Math.max(1, ...values)
  const points = values.map((value, index) => {
    // Zero lies at 29 and the top value at 2, which leaves room for the stroke in the box of 30.
    // The values 0, 5 and 10 give 0,29 then 50,15.5 then 100,2. The inner maximum avoids dividing
    // by zero for a single value.
    return `${((index / Math.max(1, values.length - 1)) * 100).toFixed(1)},${(29 - (value / top) * 27).toFixed(1)}`
  })
  return svg(
    'svg',
    { class: 'sparkline', viewBox: '0 0 100 30', preserveAspectRatio: 'none', 'aria-hidden': 'true' },
    svg('polyline', { points: points.join(' ') }),
  )
}

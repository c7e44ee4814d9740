/*
 * Compares the computed bounds of the window's views and of the usage card with fixed numbers, in
 * ordinary and extreme cases.
 */
import { expect, test } from 'vitest'
import { layoutWindow, placeUsageCard } from './geometry.js'

const state = { railOpen: true, railWidth: 256, panelWidth: 400, progress: 1 }

// `web` and `chat` are [x, width]. At 960 the rail's 240 leaves 960 - 240 - 400 = 320 for the
// panel, as the web app keeps 400. Half open, 200 of the panel's 400 show: it starts at 1440 - 200
// = 1240 and reaches past the window's edge.
test.each([
  { name: 'narrow: rail and panel give way', width: 960, changed: {}, rail: 240, web: [240, 400], chat: [640, 320] },
  { name: 'wide', width: 1440, changed: {}, rail: 256, web: [256, 784], chat: [1040, 400] },
  { name: 'panel closed', width: 1440, changed: { progress: 0 }, rail: 256, web: [256, 1184], chat: [1440, 400] },
  { name: 'half open', width: 1440, changed: { progress: 0.5 }, rail: 256, web: [256, 984], chat: [1240, 400] },
  { name: 'rail closed', width: 1440, changed: { railOpen: false }, rail: 0, web: [0, 1040], chat: [1040, 400] },
])('$name', ({ width, changed, rail, web, chat }) => {
  const layout = layoutWindow({ width, height: 900 }, { ...state, ...changed })
  expect(layout).toEqual({
    titleBar: { x: 0, y: 0, width, height: 40 },
    rail: { x: 0, y: 40, width: rail, height: 860 },
    web: { x: web[0], y: 40, width: web[1], height: 860 },
    chat: { x: chat[0], y: 40, width: chat[1], height: 860 },
    chatVisible: width - chat[0]!,
  })
})

// `card` is [x, y, width, height]. The gauge ends at 100 + 40, so x is 140 + 6 = 146. In the first
// case its bottom is 40 + 700 + 20 = 760, so y is 760 - 100 + 14 = 674. A size that isn't a number
// counts as 0 and gets the minimum.
test.each([
  { name: 'beside its gauge', size: [200, 100], y: 700, card: [146, 674, 200, 100] },
  { name: 'too large and too small', size: [900, 10], y: 700, card: [146, 714, 480, 60] },
  { name: 'no numbers', size: ['wide', undefined], y: 700, card: [146, 714, 120, 60] },
  { name: 'pushed up from the bottom edge', size: [200, 100], y: 850, card: [146, 800, 200, 100] },
  { name: 'never over the title bar', size: [200, 300], y: 10, card: [146, 40, 200, 300] },
])('usage card $name', ({ size, y, card }) => {
  const anchor = { x: 100, y, width: 40, height: 20 }
  const placed = placeUsageCard(
    { width: size[0], height: size[1] },
    anchor,
    { x: 0, y: 40 },
    { width: 1440, height: 900 },
  )
  expect([placed.x, placed.y, placed.width, placed.height]).toEqual(card)
})

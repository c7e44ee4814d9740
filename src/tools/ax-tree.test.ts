import { expect, test } from 'vitest'
import { type AxNode, type CompactOptions, compactAxTree, readProps } from './ax-tree.js'

const focusable = { properties: [{ name: 'focusable', value: { value: true } }] }
const node = (name: string, role: string, parentId?: string, more: Partial<AxNode> = {}): AxNode => ({
  nodeId: name,
  parentId,
  role: { value: role },
  name: { value: name },
  ...more,
})

const PAGE = [
  node('title', 'RootWebArea', undefined, focusable),
  node('orders', 'table', 'title'),
  node('row', 'cell', 'orders'),
  node('₩', 'StaticText', 'row'),
  node('open', 'button', 'row'),
  node('its name', 'StaticText', 'open', { name: { value: 'open' } }),
  node('date', 'StaticText', 'open'),
  node('•', 'StaticText', 'title'),
  node('3', 'StaticText', 'title'),
  node('photo', 'image', 'title'),
  node('icon', 'image', 'open'),
  node('field', 'textbox', 'title'),
  node('typed', 'StaticText', 'field'),
  node('widget', 'generic', 'title', focusable),
  node('box', 'generic', 'title'),
  node('hidden', 'button', 'title', { ignored: true }),
]

test.each<[CompactOptions, string, number]>([
  [{}, '₩ open date 3 photo field widget', 0],
  [{ interactiveOnly: true }, 'open field widget', 0],
  [{ maxItems: 5 }, 'open 3 photo field widget', 2],
  [{ maxItems: 2 }, '3 photo', 5],
  [{ rootNodeId: 'row' }, 'row ₩ open date', 0],
  [{ rootNodeId: 'row', maxDepth: 0 }, 'row', 0],
  [{ maxDepth: 2 }, 'row 3 photo field widget', 0],
])('compacts with %j', (options, names, truncated) => {
  const { items, truncatedCount } = compactAxTree(PAGE, options)
  expect([items.map(({ name }) => name).join(' '), truncatedCount]).toEqual([names, truncated])
})

test('keeps the states that are set and the beginning of the value', () => {
  const states = { checked: 'mixed', selected: 'false', required: 'true', disabled: false, level: 2, busy: true }
  const properties = Object.entries(states).map(([name, value]) => ({ name, value: { value } }))
  expect(readProps({ nodeId: '1', properties, value: { value: '가'.repeat(200) } })).toEqual({
    checked: 'mixed',
    required: true,
    level: 2,
    value: `${'가'.repeat(119)}…`,
  })
})

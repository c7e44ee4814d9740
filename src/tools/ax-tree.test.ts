/*
 * Checks how an accessibility tree is compacted into a short list of items, and how the states and
 * value of a node are read. One small page is compacted under different options, then a series of
 * long pages tests what is dropped when the limit is reached. A node's name doubles as its id, so
 * the expected results can be read as plain names.
 */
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

/**
 * `its name` repeats the label of its button `open`, and the results list that label once. `date`
 * sits in the same button but says something new, so it is listed.
 */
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

// A row gives the options, the expected names in page order and the number cut off. The
// unrestricted page has 7 items, so a limit of 5 leaves 2 out and a limit of 2 leaves out 5. With
// `maxDepth: 2` the contents of `row` are too deep, and the cell itself appears in their place.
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

test('what has opened on a long page is cut last', () => {
  const many = (count: number, name: string, role: string, parent = 'page') =>
    Array.from({ length: count }, (_, at) => node(`${name} ${at}`, role, parent))
  const menus = many(120, 'menu', 'link')
  const dialog = many(2, 'dialog', 'button')
  const month = [node('calendar', 'table', 'page'), ...many(42, 'day', 'cell', 'calendar')]
  const orders = [node('orders', 'table', 'page'), ...many(80, 'order', 'cell', 'orders')]
  const choices = [node('country 0', 'combobox', 'page'), ...many(40, 'choice', 'option')]
  // The rows are successive looks at one page, so their order matters. In the second, 2 new dialog
  // buttons push the 120 known links from 100 places down to 98.
  const looks: [opened: AxNode[], listed: object][] = [
    [menus, { menu: 100 }],
    [[...menus, ...dialog], { menu: 98, dialog: 2 }],
    [[...menus, ...dialog, ...month], { menu: 56, dialog: 2, day: 42 }],
    [[...menus, ...dialog, ...orders], { menu: 98, dialog: 2 }],
    [[...menus, ...choices], { menu: 99, country: 1 }],
    // A message that hides all else from screen readers, for as long as it is open.
    [many(1, 'message', 'button'), { message: 1 }],
    [[...menus, ...dialog], { menu: 98, dialog: 2 }],
    [[...menus, ...many(60, 'result', 'link')], { menu: 50, result: 50 }],
    [[...menus, ...many(60, 'term', 'StaticText'), ...many(1, 'agree', 'button')], { menu: 50, term: 49, agree: 1 }],
    [[...many(200, 'other', 'link'), ...dialog], { other: 100 }],
  ]
  // Shared by the looks below; a new map for each would make every node appear new.
  const seen = new Map<string, number>()
  for (const [opened, listed] of looks) {
    const counts: Record<string, number> = {}
    for (const { name } of compactAxTree([node('page', 'RootWebArea'), ...opened], { maxItems: 100, seen }).items) {
      // The first word of a name is its kind: `menu 7` counts towards `menu`.
      const [kind = ''] = name.split(' ')
      counts[kind] = (counts[kind] ?? 0) + 1
    }
    // A soft check lets the later looks run after a mismatch.
    expect.soft(counts).toEqual(listed)
  }
})

test('keeps the states that are set and the beginning of the value, or all of it in the field that has the focus', () => {
  const states = { checked: 'mixed', selected: 'false', required: 'true', disabled: false, level: 2, busy: true }
  const properties = Object.entries(states).map(([name, value]) => ({ name, value: { value } }))
  // False states are left out whether they come as a boolean or as text, and `'true'` becomes a
  // boolean. `busy` is set but isn't reported. The value is cut to 119 characters plus the
  // ellipsis, 120 in total.
  expect(readProps({ nodeId: '1', properties, value: { value: '가'.repeat(200) } })).toEqual({
    checked: 'mixed',
    required: true,
    level: 2,
    value: `${'가'.repeat(119)}…`,
  })
  const focused = { name: 'focused', value: { value: true } }
  expect(readProps({ nodeId: '1', properties: [focused], value: { value: '가'.repeat(200) } }).value).toHaveLength(200)
})

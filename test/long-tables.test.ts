import { expect, test, vi } from 'vitest'
import type { SnapshotOptions } from '../src/browser/runtime/tab-driver.js'
import { useDrivenTabs } from './support/driven-tab.js'

const INPUTS =
  'button checkbox color date datetime-local email file hidden image month number password radio range reset search submit tel text time url week'
const ROLES =
  'button checkbox combobox gridcell img link listbox menuitem none option radio row slider switch tab treeitem'
const HOLDERS =
  'span div p b strong i em small u s sub sup font code time mark del ins abbr label ul form h3 pre blockquote section'

/** Everything that a cell may hold. What is added after a long row of plain cells is never listed for its place alone. */
const KINDS = [
  ...INPUTS.split(' ').flatMap((type) => [
    `<input type="${type}" aria-label="${type} 칸">`,
    `<input type="${type}" value="1" disabled>`,
  ]),
  ...ROLES.split(' ').flatMap((role) => [
    `<div role="${role}">${role}</div>`,
    `<div role="${role}" tabindex="0">${role} 0</div>`,
  ]),
  ...HOLDERS.split(' ').flatMap((tag) => [
    `<${tag} title="제목">${tag}</${tag}>`,
    `<${tag} tabindex="-1">${tag} 0</${tag}>`,
  ]),
  '<a href="/x">링크 <b>굵게</b></a><a>이름만</a><a href="/x"><img alt="그림 링크" src="data:,"></a><img alt="그림" src="data:,">',
  '<svg width="9" height="9" role="img"><title>표시</title><path d="M0 0h9"/></svg><svg width="9" height="9"><a href="/x"><text>글</text></a></svg>',
  '<button>가<span>나</span></button><button hidden>숨김</button><button disabled>잠김</button><button aria-pressed="true">눌림</button>',
  '<span aria-hidden="true"><button>가림</button></span><span style="visibility: hidden"><button>투명</button></span>',
  '<select><option>하나<optgroup label="묶음"><option selected>둘</select><select multiple><option>셋<option>넷</select>',
  '<textarea>글</textarea><textarea readonly>읽기</textarea><label><input type="checkbox">고르기</label>',
  '<div title="넘침" style="overflow: auto; height: 20px; width: 30px">길고 긴 글이라 스크롤이 생겨요</div>',
]
const OTHERS = {
  details: '<details><summary>더 보기</summary>글</details>',
  editor: '<div contenteditable><button>안</button>글</div>',
  frame: '<iframe srcdoc="<button>안</button>"></iframe>',
  media: '<video controls></video>',
  shadow: '<div><template shadowrootmode="open"><button>안</button></template></div>',
  custom: '<x-cell tabindex="0">글</x-cell>',
  owned: '<span id="owned"><button>다른 곳</button></span><span aria-owns="owned"></span>',
  dialog: '<dialog open>글</dialog>',
  clock: '<b id="clock"></b><script>setInterval(() => { clock.textContent = Date.now() }, 1)</script>',
}

const around = (table: string) =>
  `<h1>주문</h1><nav><ul><li><a href="/x">메뉴</a></ul></nav><table><tr><th>요약<td>3</table>${table}<p>합계</p><button>저장</button>`
const rows = (count: number, cell: (row: number) => string) =>
  Array.from(
    { length: count },
    (_, row) => `<tr><td>${row}<td><div>고객 <b>${row}</b></div><td>값<td>값<td>${cell(row)}`,
  ).join('')
const long = (cell: (row: number) => string) =>
  around(`<table><caption>목록</caption><thead><tr><th>번호<th>고객<th>가<th>나<th>다<tbody>${rows(200, cell)}</table>`)

const openTab = useDrivenTabs({
  '/plain': long(() => '값'),
  '/buttons': long((row) => (row % 2 ? `<button>발송 ${row}</button>` : '값')),
  '/checks': long((row) => `<input type="checkbox"><button>발송 ${row}</button>`),
  '/kinds': long((row) => KINDS[row - 65] ?? '값'),
  '/hidden': long(() => '값').replaceAll('<tr><td>1', '<tr hidden><td>1'),
  ...Object.fromEntries(
    Object.entries(OTHERS).map(([name, cell]) => [`/${name}`, long((row) => (row === 190 ? cell : '값'))]),
  ),
})

async function openCounted(shown: boolean) {
  const tab = await openTab({ shown })
  const sent = vi.spyOn(tab.page.debugger, 'sendCommand')
  /** Also returns whether the whole page had to be read. */
  async function look(name: string, scope?: SnapshotOptions) {
    if (!scope) await tab.open(`/${name}`)
    sent.mockClear()
    const { text } = await tab.snapshot(scope)
    return { text, isWhole: sent.mock.calls.some(([method]) => method === 'Accessibility.getFullAXTree') }
  }
  return { ...tab, look }
}

test.each([
  { shown: true, names: ['plain', 'buttons', 'checks', 'kinds', 'hidden'] },
  { shown: false, names: ['buttons'] },
])('a long table is listed as when the whole page is read, shown: $shown', async ({ shown, names }) => {
  const { look, snapshot } = await openCounted(shown)
  for (const name of names) {
    const { text, isWhole } = await look(name)
    // With a depth, the whole page is read.
    expect(text, name).toBe((await snapshot({ maxDepth: 50 })).text)
    expect(isWhole, name).toBe(false)
  }
})

test('a closer look at a page with a long table does not read all of it', async () => {
  const { look, snapshot } = await openCounted(true)
  for (const name of ['plain', 'buttons', 'kinds']) {
    await look(name)
    const selectors = ['nav', 'table + table', 'tr:nth-child(150)', 'tr:nth-child(150) td:last-child']
    for (const scope of [{ interactive: true }, ...selectors.map((selector) => ({ selector }))]) {
      const { text, isWhole } = await look(name, scope)
      expect
        .soft([text, isWhole], `${name} ${JSON.stringify(scope)}`)
        .toEqual([(await snapshot({ ...scope, maxDepth: 50 })).text, false])
    }
  }
})

test('a table that could hold more than the short way finds is read whole', async () => {
  const { look } = await openCounted(true)
  for (const name of Object.keys(OTHERS)) expect(await look(name), name).toMatchObject({ isWhole: true })
})

/*
 * Tests the task list at two levels: the functions for names, tree, order and new-task choices are
 * called directly, and the remaining tests drive the page in a browser. There, `open` supplies the
 * first view and canned answers, `send` pushes later states, and `called` and `calls` show what
 * the page asked for. The builders below fill in the fields that a test does not care about.
 * Pushed states replace the view, while a call from the page changes nothing by itself, so a test
 * sends the new state if it needs one.
 */
import { expect, test } from 'vitest'
import { type PageOptions, usePageBench } from '../../../test/support/page-bench.js'
import type { SubagentEntry, TaskGroup, TaskItem, TaskView } from '../../shared/tasks.js'
import { agentIdentity } from './agent-identity.js'
import { newTaskLines } from './new-task-choices.js'
import { folderTasks, inShownOrder, movedBeside, type TaskBranch, taskTree } from './task-tree.js'

const bench = usePageBench()

/**
 * The title equals the id, so a row can be found by either. The cast hides absent fields: a test
 * that depends on one, such as `vendor` or `tenantName`, has to pass it.
 */
const item = (id: string, more: Partial<TaskItem> = {}) =>
  ({
    id,
    title: id,
    projectId: null,
    projectName: '마케팅 작업공간',
    parentTaskId: null,
    subagents: [],
    pinned: false,
    status: 'idle',
    statusText: '대기',
    updatedAt: 0,
    ...more,
  }) as unknown as TaskItem
/**
 * A null id makes the group of tasks outside any project, which matches the null `projectId` that
 * `item` gives.
 */
const group = (id: string | null, tasks: TaskItem[], more: Partial<TaskGroup> = {}) =>
  ({ id, name: id ?? '마케팅 작업공간', path: null, missing: false, tasks, ...more }) as TaskGroup
/**
 * The counts are not derived from the groups, so a test that checks them sets them itself.
 */
const viewOf = (more: Partial<TaskView>): TaskView => ({
  activeId: null,
  active: null,
  running: false,
  runningCount: 0,
  attentionCount: 0,
  pinned: [],
  groups: [],
  projects: [],
  total: 1,
  ...more,
})
const pins = ['a', 'b', 'c'].map((id) => item(id, { pinned: true }))
const project = (id: string, missing = false) => ({ id, name: id, path: `/${id}`, missing })

async function open(view: TaskView, options: PageOptions = {}) {
  const answers = { 'agent.listTasks': () => view, ...options.answers }
  // A test may replace the viewport, but `answers` comes last, so that its own answers are merged
  // with the default one and do not drop it.
  const rail = await bench.open('tasks', { viewport: { width: 256, height: 600 }, ...options, answers })
  // The summary has its text once the first view is drawn; looking earlier could find an empty
  // list.
  await rail.page.locator('#summary', { hasText: '작업' }).waitFor()
  return rail
}

// The second and third rows share a vendor but differ in label, because the model decides there.
// The last row guards the lookups: '__proto__' must not find an object's prototype, and
// 'opusculum' must not pass for the shorter name it begins with.
test.each([
  [{ vendor: 'claude', model: 'sonnet' }, 'Claude', 'sonnet'],
  [{ vendor: 'opencode', model: 'opencode/claude-haiku-4-5' }, 'Claude', 'opencode/claude-haiku-4-5'],
  [{ vendor: 'opencode', model: 'openai/gpt-6' }, 'OpenAI', 'openai/gpt-6'],
  [{ vendor: 'codex', model: 'gpt-6' }, 'Codex', 'gpt-6'],
  [{ vendor: 'codex' }, 'Codex', '모델 미확인'],
  [{ vendor: 'claude', model: 'inherit' }, 'Claude', '상위 모델 사용'],
  [{ vendor: 'claude', model: 'default' }, 'Claude', '기본 모델'],
  [{ vendor: 'openrouter', model: 'new-model' }, 'OpenRouter', 'new-model'],
  [{ vendor: '__proto__', model: 'opusculum' }, '모델 미확인', 'opusculum'],
])('the agent of %j', (record, label, model) => expect(agentIdentity(record)).toMatchObject({ label, model }))

test('the tree leaves no task out, whatever the parents say', () => {
  // Writes a leaf as its id and a branch as an array that starts with its id, so ['self', 'child']
  // is one parent with one child.
  const outline = (branches: TaskBranch[]): unknown[] =>
    branches.map(({ task, children }) => (children.length ? [task.id, ...outline(children)] : task.id))
  const tasks = [
    item('a', { parentTaskId: 'b' }),
    item('b', { parentTaskId: 'a' }),
    item('lost', { parentTaskId: 'gone' }),
    item('self', { parentTaskId: 'self' }),
    item('child', { parentTaskId: 'self' }),
    item('elsewhere', { parentTaskId: 'self', projectId: 'p' }),
  ]
  // The roots come first: 'lost' has no parent here, 'self' names itself, and 'elsewhere' is in
  // another project than its parent. 'a' and 'b' name each other, so neither is a root; the second
  // pass over the tasks reaches 'a' first and puts 'b' under it.
  expect(outline(taskTree(tasks))).toEqual(['lost', ['self', 'child'], 'elsewhere', ['a', 'b']])

  const parent = item('parent', { pinned: true, projectId: 'p' })
  const alone = item('alone', { pinned: true, projectId: 'p' })
  const child = item('child', { parentTaskId: 'parent', projectId: 'p' })
  // 'parent' joins the folder because 'child' names it; 'alone' has no relative there and stays
  // out.
  expect(folderTasks(group('p', [child]), [parent, alone])).toEqual([child, parent])
  expect(folderTasks(group('q', []), [parent, alone])).toEqual([])
})

// For the first row, taking out 'a' leaves ['b', 'c']; 'c' is at 1, so 'a' goes in at 2. A target
// that is not in the list gives null.
test.each([
  ['a', 'c', true, ['b', 'c', 'a']],
  ['c', 'a', false, ['c', 'a', 'b']],
  ['a', 'gone', true, null],
])('%s beside %s', (id, target, after, order) => expect(movedBeside(['a', 'b', 'c'], id, target, after)).toEqual(order))

test('rows keep their order under the pointer; a new one does not push them apart', () => {
  const tasks = ['started', 'new', 'a', 'b'].map((id) => item(id))
  // 'new' keeps index 1. The known tasks fill the indexes 0, 2 and 3 in their shown order: 'a',
  // 'b', 'started'. 'gone' is no longer a task and takes no place.
  expect(inShownOrder(tasks, ['a', 'b', 'gone', 'started']).map(({ id }) => id)).toEqual(['a', 'new', 'b', 'started'])
})

test('the new-task menu offers what can be started', () => {
  // A project without a path is a mere category, as opposed to 'p2', whose folder is missing.
  const category = { ...project('c'), path: null }
  const view = { projects: [project('p1'), project('p2', true), category] }
  // Flattens each line to text: '#' marks a heading, '(off)' a disabled choice, and the number
  // after '+' counts its notices.
  const lines = (projectId: string | null, parentId: string | null) =>
    newTaskLines({ projectId, parentId }, view, { currentProjectId: 'p1', pending: false }).map((line) =>
      'heading' in line ? `# ${line.heading}` : `${line.disabled ? '(off) ' : ''}${line.name} +${line.notices.length}`,
    )
  // The missing folder of 'p2' keeps its choices in the list but disables them, and 'c' has one
  // choice, as it has no folder to isolate.
  expect(lines(null, null)).toEqual([
    '# 새 작업 위치',
    '마케팅 작업공간 +0',
    '# p1 (현재)',
    '프로젝트 폴더에서 시작 +0',
    '별도 작업 공간에서 시작 +1',
    '# p2',
    '(off) 프로젝트 폴더에서 시작 +0',
    '(off) 별도 작업 공간에서 시작 +1',
    '# c',
    '이 분류에서 시작 +0',
  ])
  // A child is offered its parent's project and no other, and the isolated choice carries one more
  // notice than for a new root task.
  expect(lines('p1', 'a')).toEqual([
    '# 하위 작업 방식 선택',
    '# p1 (현재)',
    '프로젝트 폴더에서 시작 +0',
    '별도 작업 공간에서 시작 +2',
  ])
  expect(lines(null, 'a')).toEqual(['# 하위 작업 방식 선택', '같은 작업공간에서 시작 +0'])
  // An unknown project leaves headings and nothing to start.
  expect(lines('gone', null)).toEqual(['# 작업 방식 선택', '# 프로젝트를 찾지 못했어요.'])
})

test('shows what each task does, and keeps what has not changed', async () => {
  // The markup in the name must come out as plain characters, which the check of the titles below
  // proves.
  const subagents = [{ id: 's', name: '<b>검토</b>', status: 'failed', vendor: 'claude' }] as SubagentEntry[]
  const parent = item('parent', {
    title: '상품 상세',
    status: 'running',
    statusText: '실행 중',
    subagents,
    vendor: 'codex',
  })
  const view = viewOf({
    total: 3,
    runningCount: 1,
    attentionCount: 1,
    activeId: 'parent',
    groups: [
      group(null, [parent, item('child', { parentTaskId: 'parent', status: 'error', statusText: '실행 실패' })]),
    ],
  })
  const { page, send } = await open(view)
  expect(await page.locator('#summary').innerText()).toBe('3개 작업 · 1개 프로젝트')
  expect(await page.locator('#activity').innerText()).toBe('1개 실행 중 · 1개 확인 필요')
  // The opening part has no label of its own, so its accessible name is the text in it, in order:
  // title, agent, details.
  const row = page.getByRole('button', { name: /^상품 상세 Codex 실행 중/ })
  // No workspace is named, because the task is neither isolated nor in a project.
  expect(await row.getAttribute('title')).toBe('상품 상세 · 실행 도구: Codex · 마케팅 작업공간 · 실행 중')
  expect(await row.getAttribute('aria-current')).toBe('true')
  // Subagents stand above the child tasks.
  expect(await page.locator('.below .title').allInnerTexts()).toEqual(['<b>검토</b>', 'child'])

  // A handle stays with this very element, whereas a locator would also accept a new one in its
  // place. It shows below that the row was kept, along with its focus.
  const handle = await row.elementHandle()
  await row.focus()
  // The parent is the same object as before; the child's title and status differ, and an empty
  // folder is new.
  const renamed = {
    ...view,
    groups: [group(null, [parent, item('child', { title: '새 이름', parentTaskId: 'parent' })]), group('p', [])],
  }
  await send('agent.onTaskState', renamed)
  expect(await page.locator('.title').allInnerTexts()).toEqual(['상품 상세', '<b>검토</b>', '새 이름'])
  expect(await handle?.evaluate((element) => element === element.ownerDocument.activeElement)).toBe(true)

  // The menu button appears as the pointer arrives, and must not push the chevron away.
  await row.blur()
  // Measured while the pointer is away, then clicked by coordinates: a locator's click would look
  // for the button again and miss a shift.
  const chevron = await page.getByRole('button', { name: '상품 상세의 하위 항목 접기' }).boundingBox()
  await page.mouse.click(chevron!.x + 11, chevron!.y + 11)
  expect(await page.locator('.title').allInnerTexts()).toEqual(['상품 상세'])
  // The collapsed branch must outlast a reload, although the view that is served is the same.
  await page.reload()
  await page.getByRole('button', { name: '상품 상세의 하위 항목 펼치기' }).waitFor()
})

test('drags pins into order and tasks into folders', async () => {
  const view = viewOf({ pinned: pins, groups: [group(null, [item('n')]), group('p', [])], projects: [project('p')] })
  const { page, called, calls, send } = await open(view)
  const row = (id: string) => page.locator(`[data-task=${id}]`)
  // The height of the drop on a row picks the side: 40 lands after it, 5 before it.
  const lower = { targetPosition: { x: 80, y: 40 } }
  await row('a').dragTo(row('c'), lower)
  expect(await called('agent.reorderPinnedTasks')).toEqual(['agent.reorderPinnedTasks', ['b', 'c', 'a']])
  await row('c').dragTo(row('a'), { targetPosition: { x: 80, y: 5 } })
  // No new state was sent after the first drop, so this one starts from 'a', 'b', 'c' again.
  expect(await called('agent.reorderPinnedTasks')).toEqual(['agent.reorderPinnedTasks', ['c', 'a', 'b']])
  await row('a').dragTo(row('n'))
  // 'n' is outside any project, so dropping a pin on it moves the task there and does not reorder
  // the pins.
  expect(await called('agent.moveTask')).toEqual(['agent.moveTask', 'a', null])
  // An empty folder expands during a drag.
  await row('n').hover()
  // Done step by step, so that the drag is under way before the folder is hovered.
  await page.mouse.down()
  await page.mouse.move(100, 300)
  await page.locator('[data-folder=p]').hover()
  await page.mouse.up()
  expect(await called('agent.moveTask')).toEqual(['agent.moveTask', 'n', 'p'])
  // A drop on itself must not call anything; the next reorder seen has to be the one from the
  // keyboard.
  await row('b').dragTo(row('b'), lower)
  await row('a').locator('.task').press('Alt+ArrowDown')
  expect(await called('agent.reorderPinnedTasks')).toEqual(['agent.reorderPinnedTasks', ['b', 'a', 'c']])
  // 'c' is the last pin, so there is no place below it and nothing may be sent.
  await row('c').locator('.task').press('Alt+ArrowDown')
  await row('c').locator('.task').press('Enter')
  // Waiting for this later call gives an unwanted reorder the time to show up before the count.
  await called('agent.openTask')
  // Two drags and one key press.
  expect(calls.filter(([name]) => name === 'agent.reorderPinnedTasks')).toHaveLength(3)
  expect(await page.locator('.drop-before, .drop-after, .drop-into').count()).toBe(0)
  // A row that moves up keeps the focus, for the next key.
  await send('agent.onTaskState', { ...view, pinned: pins.toReversed() })
  // 'c' had the focus from its last key press, and the reversed pins put it first.
  await page.locator('[data-task=c]:first-child .task:focus').waitFor()
})

test('renames in place; composing Korean never ends it', async () => {
  // The rename is refused, so the row has to return to its old title.
  const answers = { 'agent.renameTask': () => ({ ok: false, error: '첫 메시지를 보낸 뒤에 이름을 바꿀 수 있어요.' }) }
  const { page, called, calls, send } = await open(viewOf({ pinned: pins }), { answers, userAgent: 'Macintosh' })
  // The first click opens the task, and the running bar pushes the rows down under the pointer.
  await page.locator('.title', { hasText: 'a' }).click()
  await send('agent.onTaskState', viewOf({ pinned: pins, runningCount: 1 }))
  // The pointer has not moved since the first click, so this completes a double click although the
  // rows have shifted.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  const field = page.getByLabel('작업 이름')
  // The DevTools protocol can hold a composition open, for which `page.keyboard` has no call.
  const keyboard = await page.context().newCDPSession(page)
  await keyboard.send('Input.imeSetComposition', { text: '쿠포', selectionStart: 2, selectionEnd: 2 })
  // This Enter belongs to the composition and must not submit the name; the state sent next must
  // not replace the field either.
  await page.keyboard.press('Enter')
  await send('agent.onTaskState', viewOf({ pinned: pins, total: 9 }))
  expect(await field.inputValue()).toBe('쿠포')
  // Ends the composition with its final text, so the next Enter does submit.
  await keyboard.send('Input.insertText', { text: '쿠폰' })
  await page.keyboard.press('Enter')
  expect(await called('agent.renameTask')).toEqual(['agent.renameTask', 'a', '쿠폰'])
  // The state that came during the renaming is shown once it is over.
  expect(await page.locator('#summary').innerText()).toContain('9개 작업')
  await page.getByRole('alert').filter({ hasText: '첫 메시지를' }).waitFor()
  expect(await page.locator('.title').first().innerText()).toBe('a')

  await page.locator('[data-task=b] .task').press('F2')
  await field.fill('버릴 이름')
  await field.press('Escape')
  await page.locator('[data-task=b] .task').press('F2')
  // Submitting an unchanged name sends nothing, and neither did Escape, so the count stays at one.
  await field.press('Enter')
  expect(calls.filter(([name]) => name === 'agent.renameTask')).toHaveLength(1)

  // On macOS, the first half of a double click may only bring the window to the front: the second one opens the task.
  const { x, y } = (await page.locator('[data-task=b] .title').boundingBox())!
  // A second press without a first. The timestamp is in seconds and lies ten ahead, to keep it
  // apart from the earlier clicks.
  const press = { x: x + 2, y: y + 5, button: 'left', clickCount: 2, timestamp: Date.now() / 1000 + 10 } as const
  await keyboard.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...press })
  await keyboard.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press })
  await expect.poll(() => calls.at(-1)).toEqual(['agent.openTask', 'b'])
  // The task was opened, so the name field must not appear as well.
  expect(await field.count()).toBe(0)
})

test('a double click whose first press has begun to drag opens the task', async () => {
  const { page, called } = await open(viewOf({ pinned: pins }))
  await page.locator('[data-task=b] .title').hover()
  const { x, y } = (await page.locator('[data-task=b] .title').boundingBox())!
  await page.mouse.down()
  // Far enough to begin a drag, so the first press does not end as a click.
  await page.mouse.move(x + 9, y + 9, { steps: 5 })
  await page.mouse.up()
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  expect(await called('agent.openTask')).toEqual(['agent.openTask', 'b'])
})

test('the menu of a task works by keyboard, and asks before it deletes', async () => {
  // The deletion is refused, to show that the page reports the reason.
  const answers = {
    'agent.deleteConversation': () => ({ ok: false, error: '열려 있는 작업은 지울 수 없어요.' }),
  }
  const { page, called, calls, send } = await open(viewOf({ pinned: pins }), { answers })
  const more = page.getByRole('button', { name: 'b 작업 메뉴' })
  await more.press('Enter')
  // The menu opens with its first entry focused. 'b' has no children and so no chevron entry,
  // which makes the pin entry the second.
  await page.keyboard.press('ArrowDown')
  // Redraws the list while the menu is open; the focus must stay on the second entry for the next
  // Enter.
  await send('agent.onTaskState', viewOf({ pinned: pins, total: 2 }))
  await page.keyboard.press('Enter')
  // False, since 'b' is pinned and the entry reverses that.
  expect(await called('agent.pinTask')).toEqual(['agent.pinTask', 'b', false])

  const remove = async (answer: string) => {
    await more.press('Enter')
    await page.getByRole('menuitem', { name: 'b 작업 지우기' }).click()
    await page.getByRole('dialog', { name: 'b 이 작업을 지울까요?' }).getByRole('button', { name: answer }).click()
  }
  await remove('취소')
  // The question may open under a double click on the menu.
  await more.press('Enter')
  await page.getByRole('menuitem', { name: 'b 작업 지우기' }).click()
  // The pointer now rests on the confirming button, where the second half of a double click would
  // land.
  await page.getByRole('button', { name: '지우기' }).hover()
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  // This works because the dialog is still open: the stray press has not confirmed it.
  await page.getByRole('dialog').getByRole('button', { name: '취소' }).click()
  await remove('지우기')
  expect(await called('agent.deleteConversation')).toEqual(['agent.deleteConversation', 'b'])
  await page.getByRole('alert').filter({ hasText: '열려 있는 작업은 지울 수 없어요.' }).waitFor()
  // Of the cancelled, the stray and the confirmed attempt, the last one alone got through.
  expect(calls.filter(([name]) => name === 'agent.deleteConversation')).toHaveLength(1)
})

test('starts one new task at a time and keeps the menu after a failure', async () => {
  let answer = (_: object) => {}
  const answers = {
    'agent.newChildTask': () => ({ ok: true, id: 'child' }),
    'agent.newTask': () =>
      new Promise((done) => {
        // Each start waits until the test calls `answer`, which leaves time to look at the page
        // meanwhile. The test waits for the call first, or `answer` would still belong to an
        // earlier start.
        answer = done
      }),
  }
  const groups = [group('p1', [item('a', { projectId: 'p1' })]), group(null, [item('b')])]
  const { page, called, calls } = await open(viewOf({ groups, projects: [project('p1')] }), { answers })
  await page.getByRole('button', { name: '새 작업', exact: true }).click()
  const choice = page.getByRole('button', { name: /^별도 작업 공간에서 시작/ })
  // The arrow key moves from the first choice to the isolated one.
  await page.getByRole('button', { name: /^프로젝트 폴더에서 시작/ }).press('ArrowDown')
  await page.keyboard.press('Enter')
  expect(await called('agent.newTask')).toEqual(['agent.newTask', 'p1', { isolated: true }])
  expect(await choice.isDisabled()).toBe(true)
  expect(await page.locator('#progress').innerText()).toBe('별도 작업 공간을 준비하고 있어요…')
  answer({ ok: false, error: '기준 브랜치를 찾지 못했어요.' })
  await page.getByRole('alert').filter({ hasText: '기준 브랜치를 찾지 못했어요.' }).waitFor()
  // The press works because the failed start left the menu open and enabled the choice again.
  await choice.press('Enter')
  await called('agent.newTask')
  answer({ ok: true, id: 'x' })
  await choice.waitFor({ state: 'hidden' })
  expect(await page.locator('#progress').isHidden()).toBe(true)
  // The failed start and the repeated one.
  expect(calls.filter(([name]) => name === 'agent.newTask')).toHaveLength(2)

  await page.getByRole('button', { name: 'p1에서 새 작업' }).click()
  await choice.press('Escape')
  // 'a' is in a project and 'b' is not, so each parent offers its non-isolated choice under
  // another name.
  const children = { a: /^프로젝트 폴더에서 시작/, b: /^같은 작업공간에서 시작/ }
  for (const [parent, way] of Object.entries(children)) {
    // A right click on the row opens the same menu as its button.
    await page.locator(`[data-task=${parent}]`).click({ button: 'right' })
    await page.getByRole('menuitem', { name: `${parent}에 하위 작업 추가` }).click()
    await page.getByRole('button', { name: way }).click()
    expect(await called('agent.newChildTask')).toEqual(['agent.newChildTask', parent, { isolated: false }])
  }
})

test('the plus sign opens its menu also for one place; the button below starts there, beside an empty task, too', async () => {
  // The active task is empty, which must not keep the button from starting another.
  const active = item('a', { active: true, count: 0 })
  const { page, called, calls } = await open(viewOf({ activeId: 'a', active, groups: [group(null, [active])] }), {
    answers: { 'agent.newTask': () => ({ ok: true, id: 'b' }) },
  })
  await page.getByRole('button', { name: '새 작업', exact: true }).click()
  await page.getByRole('button', { name: '마케팅 작업공간 (현재)' }).waitFor()
  // Checked once the choices are visible: opening the menu must not start anything, even with a
  // single place to choose.
  expect(calls.some(([name]) => name === 'agent.newTask')).toBe(false)
  await page.getByRole('button', { name: '새 작업 시작' }).click()
  // Null is the place outside any project, and there are no options, as no isolation was chosen.
  expect(await called('agent.newTask')).toEqual(['agent.newTask', null, undefined])
})

test('usage tiles stand only where usage is known', async () => {
  const { page, called, send } = await open(viewOf({}))
  // A vendor without known usage gets no tile.
  await send('agent.onState', { vendor: 'quorlix' })
  expect(await page.locator('#usage').isHidden()).toBe(true)
  // The 300 minutes are shown as 5 hours.
  const windows = [{ durationMinutes: 300, usedPercent: 84, resetsAt: null }]
  await send('agent.onState', { vendor: 'claude', accountUsage: { claude: { default: { status: 'ok', windows } } } })
  await page.getByLabel('Claude 사용량: 5시간 84% 사용').focus()
  // The key joins the two levels of `accountUsage`: 'claude' and 'default'.
  expect(await called('agent.showUsagePopover')).toMatchObject([{}, { item: { key: 'claude:default' } }])
  // The focused tile disappears with this state, so the page itself has to hide the popover.
  await send('agent.onState', { vendor: 'quorlix' })
  await called('agent.hideUsagePopover')
})

test('with two shops each row names its own; the focus stays in the list when its row disappears', async () => {
  const tasks = [
    item('a', { tenantName: '새봄결', active: true, unseen: true }),
    item('b', { tenantName: '담솔리빙', status: 'completed', unseen: true }),
    item('c', { tenantName: '담솔리빙', status: 'waiting', statusText: '입력 필요' }),
  ]
  const view = viewOf({ total: 3, attentionCount: 3, activeId: 'a', groups: [group(null, tasks)] })
  const { page, send, called } = await open(view)
  // The menu's button must not take the bell's place as the pointer arrives.
  const bell = (await page.locator('[data-task=b] .news').boundingBox())!
  // Clicks where the bell was before the pointer came; if the menu button took that place, the
  // task would not open.
  await page.mouse.click(bell.x + bell.width / 2, bell.y + bell.height / 2)
  expect(await called('agent.openTask')).toEqual(['agent.openTask', 'b'])
  const details = () => page.locator('.details').allInnerTexts()
  expect(await details()).toEqual(['새봄결 · 대기', '담솔리빙 · 대기', '담솔리빙 · 입력 필요'])
  await page.locator('[data-task=c] .task').focus()
  await send('agent.onTaskState', { ...view, groups: [group(null, tasks.slice(1))] })
  // Without 'a', both remaining tasks are of one shop, so its name is left out.
  expect(await details()).toEqual(['대기', '입력 필요'])
  await send('agent.onTaskState', { ...view, groups: [group(null, tasks.slice(1, 2))] })
  // The focused row 'c' is gone, and the focus has moved to the row that is left.
  await page.locator('[data-task=b] .task:focus').waitFor()
})

test('the rows stay in place when a task starts, and the rail follows the active task', async () => {
  // More rows than fit the height of the window, so the last one starts out of sight.
  const tasks = Array.from({ length: 40 }, (_, index) => item(`t${index}`))
  const view = viewOf({ total: 40, groups: [group(null, tasks)] })
  const { page, send } = await open(view)
  const top = async () => (await page.locator('[data-task=t0]').boundingBox())?.y
  const before = await top()
  await page.locator('[data-task=t0]').hover()
  const [first, ...others] = tasks
  // The first task moves to the end and the running bar appears, which are two reasons for the
  // rows to shift.
  await send('agent.onTaskState', { ...view, runningCount: 1, groups: [group(null, [...others, first!])] })
  expect(await top()).toBe(before)
  await page.mouse.move(0, 0)
  // With the pointer gone, the rows take the order of the state.
  expect(await page.locator('[data-task]').last().getAttribute('data-task')).toBe('t0')
  await send('agent.onTaskState', { ...view, activeId: 't39' })
  const box = await page.locator('[data-task=t39]').boundingBox()
  // The window is 600 pixels high, so the whole last row must have been scrolled into view.
  expect(box!.y + box!.height).toBeLessThan(600)
})

/*
 * Checks how stored conversations, live runtime states and folders are combined into the view of
 * the tasks, and which moves between folders are refused. The small factories build records with
 * the same default time of 1000, so a test states just the fields that matter to it. The views are
 * then reduced to ids, statuses or texts before they are compared.
 */
import { expect, test, vi } from 'vitest'
import type { ConversationMeta, ProjectView, TaskItem, TaskRuntimeState, TaskView } from '../shared/tasks.js'
import { buildTaskView, canDragTask, moveTaskRecord, type TaskViewInput } from './tasks.js'

const stored = (id: string, more: Partial<ConversationMeta> = {}) =>
  ({ id, title: id, updatedAt: 1000, projectId: null, pinned: false, count: 1, ...more }) as ConversationMeta
const live = (id: string, more: Partial<TaskRuntimeState> = {}): Partial<TaskRuntimeState> => ({
  id,
  updatedAt: 1000,
  ...more,
})
const folder = (id: string, more: Partial<ProjectView> = {}): ProjectView => ({
  id,
  name: id.toUpperCase(),
  path: `/${id}`,
  order: null,
  lastUsedAt: null,
  missing: false,
  ...more,
})

/**
 * Puts the section's name before its task ids, so one comparison covers both the order of the
 * sections and the order inside them.
 */
const sections = (view: TaskView) => view.groups.map((group) => [group.name, ...group.tasks.map((task) => task.id)])
const tasks = (view: TaskView) => [...view.pinned, ...view.groups.flatMap((group) => group.tasks)]

/**
 * A row holds a label, the input, the expected pinned ids and the expected sections. In the first
 * row `gone` has a project id and a path, so it gets a section named after the path's last part.
 * `removed-category` has an unknown id and no path, so it joins `free`. `by-path` has no project
 * id and finds `p1` through its path.
 */
const arrangements: [string, TaskViewInput, string[], string[][]][] = [
  [
    'folders in their order, newest tasks first, the rest by activity',
    {
      projects: [folder('p1'), folder('p2', { path: null }), folder('empty')],
      conversations: [
        stored('old', { projectId: 'p1' }),
        stored('new', { projectId: 'p2', updatedAt: 9000 }),
        stored('free', { updatedAt: 2000 }),
        stored('gone', { projectId: 'gone', projectPath: '/dev/removed-app', updatedAt: 3000 }),
        stored('older', { projectId: 'p1', updatedAt: 500 }),
        stored('by-path', { projectPath: '/p1', updatedAt: 400 }),
        stored('removed-category', { projectId: 'gone-too', updatedAt: 300 }),
      ],
    },
    [],
    [
      ['P1', 'old', 'older', 'by-path'],
      ['P2', 'new'],
      ['EMPTY'],
      ['removed-app', 'gone'],
      ['마케팅 작업공간', 'free', 'removed-category'],
    ],
  ],
  [
    'pins in the order of the user, then the newest',
    {
      conversations: [
        stored('a', { pinned: true, updatedAt: 3000 }),
        stored('b', { pinned: true, updatedAt: 2000 }),
        stored('c', { pinned: true }),
      ],
      pinOrder: ['ghost', 'b', 'b', 42 as never, null as never, ''],
    },
    ['b', 'a', 'c'],
    [['마케팅 작업공간']],
  ],
  ['nothing at all', { conversations: 'x' as never, projects: null as never, runtimeStates: [null as never] }, [], []],
]
// In the row with pins, the distinct order entries are `ghost`, `b`, 42, `null` and the empty
// string, so `b` has rank 1. `a` and `c` aren't listed and share rank 5, where the newer `a` wins.
// Their section remains although its list is empty. The last row shows that malformed input counts
// as empty lists.
test.each(arrangements)('arranges %s', (_, input, pinned, groups) => {
  const view = buildTaskView(input)
  expect([view.pinned.map((task) => task.id), sections(view)]).toEqual([pinned, groups])
})

test('a running task over its stored record: the runtime knows its state, the file what the user set', () => {
  // For `a`, the live `model: undefined` must not erase the stored `opus`, while the live
  // `parentTaskId: null` is a real value and replaces `x`. The live `pinned: false` loses to the
  // stored pin.
  const view = buildTaskView({
    projects: [folder('p1')],
    activeConversationId: 'a',
    conversations: [
      stored('a', { title: '이전 제목', pinned: true, projectId: 'old', count: 2, model: 'opus', parentTaskId: 'x' }),
    ],
    runtimeStates: [
      live('a', {
        title: '진행 중',
        projectId: 'p1',
        updatedAt: 3000,
        pinned: false,
        model: undefined,
        parentTaskId: null,
        status: 'running',
      }),
      live('b', { title: ' ', projectPath: '/p1', isolated: true, worktreePath: '/w', worktreeError: '없음' }),
    ],
  })
  // The active task is the same object as the one in the list, not a copy.
  expect(view.active).toBe(view.pinned[0])
  expect(view.pinned).toMatchObject([
    {
      id: 'a',
      title: '진행 중',
      projectName: 'P1',
      updatedAt: 3000,
      count: 2,
      pinned: true,
      model: 'opus',
      parentTaskId: null,
    },
  ])
  // `a` is drawn among the pins, yet its folder still counts it as running and takes its time of
  // 3000. `b` reaches the folder through its path, and its blank title is replaced by the default.
  expect(view.groups).toMatchObject([
    {
      id: 'p1',
      runningCount: 1,
      latestAt: 3000,
      tasks: [{ id: 'b', title: '새 작업', count: 0, worktreeError: '없음' }],
    },
  ])
})

test('statuses in the words of the user', () => {
  const view = buildTaskView({
    activeConversationId: 'a',
    runtimeStates: [
      live('a', { status: 'starting' }),
      live('b', { status: 'waiting', unseen: true }),
      live('c', { status: 'error', unseen: true }),
      live('d', { status: 'completed', unseen: true }),
      live('e', { status: 'stopped' }),
      live('f', { status: 'completed' }),
    ],
  })
  const texts = Object.fromEntries(tasks(view).map((task: TaskItem) => [task.id, task.statusText]))
  expect(texts).toEqual({
    a: '시작 중',
    b: '입력 필요',
    c: '실행 실패 · 미확인',
    d: '완료 · 미확인',
    e: '중단됨',
    f: '완료',
  })
  // `starting` counts as running. The 3 agrees with the unseen tasks `b`, `c` and `d`; `b` carries
  // no unseen suffix, since its text already asks for input.
  expect([view.runningCount, view.attentionCount, view.total]).toEqual([1, 3, 6])
})

test.each([
  [{ turnRunning: true }, 'running'],
  [{ agentStatus: 'failed' }, 'error'],
  [{ agentStatus: 'ready' }, 'idle'],
] as [TaskViewInput, string][])('an active task without a status of its own: %j', (input, status) => {
  // Both records have the same time, so the title decides and `a` comes first. `b` stays idle in
  // these rows because the turn and the agent's status speak for the active task alone.
  const view = buildTaskView({ ...input, conversations: [stored('a'), stored('b')], activeConversationId: 'a' })
  expect(tasks(view).map((task) => task.status)).toEqual([status, 'idle'])
})

test('moving a task', () => {
  const setProject = vi.fn(() => ({ ok: true as const, record: {} as never }))
  // Stands in for the store: `none` has no record and `apart` is isolated.
  const head = (id: string) => (id === 'none' ? null : ({ id, isolated: id === 'apart' || undefined } as never))
  const get = (id: string) => (id === 'p2' ? folder('p2') : null)
  const move = (id: string, toFolderId?: string | null) =>
    moveTaskRecord({ head, setProject }, { get }, { id, toFolderId })
  expect(move('none')).toEqual({ ok: false, error: '작업을 찾지 못했어요.' })
  expect(move('apart', 'p2')).toEqual({ ok: false, error: '별도 작업 공간은 옮길 수 없어요.' })
  expect(move('a', 'gone')).toEqual({ ok: false, error: '폴더를 찾지 못했어요.' })
  expect([move('a', 'p2'), move('a', null)]).toEqual([{ ok: true }, { ok: true }])
  // Two calls for five moves: the three refused ones must not reach the store. Leaving a folder
  // clears both the id and the path.
  expect(setProject.mock.calls).toEqual([
    ['a', 'p2', '/p2'],
    ['a', null, null],
  ])
  expect([{ id: 'a' }, { id: 'a', isolated: true }, null].map(canDragTask)).toEqual([true, false, false])
})

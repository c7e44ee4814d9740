/*
 * These tests feed a subagent tracker with task messages and agent tool calls in various orders,
 * and compare the updates that it emits. Each update is flattened to one line of text, so a case
 * reads as a list of steps and the lines expected from them. Fake timers control both the clock
 * and the expiry of held starts.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { AgentUpdate } from '../../shared/sessions.js'
import { createSubagentTracker, plainText } from './subagents.js'

/**
 * A step is either a call of the agent tool or a task message. `play` tells them apart by the
 * `call` key.
 */
type Step = { call: string; input?: Record<string, unknown> } | { subtype: string; [field: string]: unknown }

const call = (tool: string, input: Record<string, unknown> = {}): Step => ({ call: tool, input })
const start = (task: string, more: object = {}): Step => ({ subtype: 'task_started', task_id: task, ...more })
const agent = (task: string, more: object = {}) => start(task, { task_type: 'local_agent', ...more })
const progress = (task: string, summary: string | null, tool?: string): Step => ({
  subtype: 'task_progress',
  task_id: task,
  summary,
  last_tool_name: tool,
})
/**
 * The output file is here to prove that its path isn't passed on: `track` fails on an update with
 * an unexpected field.
 */
const notice = (task: string, status: string, summary = ''): Step => ({
  subtype: 'task_notification',
  task_id: task,
  status,
  summary,
  output_file: '/secret',
})
const patch = (task: string, changes: unknown): Step => ({ subtype: 'task_updated', task_id: task, patch: changes })

function track() {
  const lines: string[] = []
  const tracker = createSubagentTracker((update: AgentUpdate) => {
    if (update.sessionUpdate !== 'subagent_activity') throw new Error('another update')
    const { id, name, status, model, detail, ...more } = update.subagent
    // Whatever the tracker stores beyond the five known fields, such as the purpose or the tool
    // call's ID, must not leave it.
    expect(more).toEqual({})
    // Absent parts are left out, so a task without model and detail gives just "b 서브에이전트 running".
    lines.push([id, name, status, model && `(${model})`, detail && `"${detail}"`].filter(Boolean).join(' '))
  })
  const play = (...steps: Step[]) => {
    for (const step of steps) {
      if ('call' in step) tracker.rememberAgentTool(step.call as string, step.input as Record<string, unknown>)
      else tracker.observe(step)
    }
    // Empties the list as well, so each `play` returns only the lines since the previous one.
    // Lines of a later `tracker.stop()` are fetched by a `play()` without steps.
    return lines.splice(0)
  }
  return { tracker, play }
}

/**
 * The type and the prompt should not show up in the lines: the name has priority over the type,
 * and the prompt is not read at all.
 */
const KIM = { name: '김조사', model: 'haiku', description: '리뷰 읽기', subagent_type: 'planner', prompt: '비밀' }

describe('subagents', () => {
  // Must come before the tracker is created, because the tracker takes `Date.now` as its clock at
  // that moment.
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())

  // Steps that change nothing give no line. In the first case, the progress with "Read" repeats
  // the summary "절반", which has priority over the tool name. Only the empty summary lets "Grep 실행
  // 중" through. The notice "running", the null patch and the status "pending" aren't known
  // changes, and nothing counts after "completed", not even a new start with the same ID.
  it.each<[string, Step[], string[]]>([
    [
      'a whole life, each change once',
      [
        call('t', KIM),
        agent('a', { tool_use_id: 't', description: '시작', prompt: '비밀' }),
        progress('a', '절반'),
        progress('a', '절반', 'Read'),
        progress('a', '', 'Grep'),
        patch('a', { status: 'paused' }),
        patch('a', { status: 'running', description: '다시' }),
        notice('a', 'running', '무시'),
        patch('a', null),
        patch('a', { status: 'pending' }),
        notice('a', 'completed', '끝'),
        notice('a', 'failed', '늦음'),
        progress('a', '늦음'),
        agent('a', { tool_use_id: 't' }),
      ],
      [
        'a 김조사 running (haiku) "시작"',
        'a 김조사 running (haiku) "절반"',
        'a 김조사 running (haiku) "Grep 실행 중"',
        'a 김조사 paused (haiku) "Grep 실행 중"',
        'a 김조사 running (haiku) "다시"',
        'a 김조사 completed (haiku) "끝"',
      ],
    ],
    [
      'the start before its call',
      [agent('a', { tool_use_id: 't', description: '시작' }), call('t', KIM)],
      ['a 서브에이전트 running "시작"', 'a 김조사 running (haiku) "시작"'],
    ],
    [
      'a start that says nothing waits for its call, with what follows',
      [
        start('a', { tool_use_id: 't', description: '시작' }),
        progress('a', '절반'),
        patch('a', { status: 'paused', description: '쉼' }),
        patch('a', { status: 'killed', error: '중단' }),
        progress('a', '늦음'),
        call('t', KIM),
        progress('a', '더 늦음'),
      ],
      [
        'a 김조사 running (haiku) "시작"',
        'a 김조사 running (haiku) "절반"',
        'a 김조사 paused (haiku) "쉼"',
        'a 김조사 stopped (haiku) "중단"',
      ],
    ],
    [
      'a second start tells what the first one was',
      [start('a', { tool_use_id: 't', description: '시작' }), progress('a', '절반'), agent('a', { tool_use_id: 't' })],
      ['a 서브에이전트 running "시작"', 'a 서브에이전트 running "절반"'],
    ],
    [
      'other tasks are no subagents',
      [
        start('b', { task_type: 'local_bash', subagent_type: 'reviewer', tool_use_id: 't' }),
        agent('c', { ambient: true }),
        agent('d', { skip_transcript: true }),
        start('e'),
        start('f', { tool_use_id: 'u' }),
        start('f', { tool_use_id: 'u', task_type: 'mcp_task' }),
        call('u'),
        ...['b', 'c', 'd', 'e', 'f'].map((task) => notice(task, 'completed')),
        agent('bad\u0000id'),
        agent('x'.repeat(129)),
      ],
      [],
    ],
    [
      'two tasks with one call, or one task with two calls: neither is shown',
      [
        start('a', { tool_use_id: 't' }),
        agent('b', { tool_use_id: 't' }),
        call('t', KIM),
        start('c', { tool_use_id: 'u' }),
        agent('c', { tool_use_id: 'v' }),
        call('u'),
        call('v'),
      ],
      [],
    ],
    [
      'a call belongs to the first task that came with it',
      [
        call('t', KIM),
        agent('a', { tool_use_id: 't' }),
        agent('b', { tool_use_id: 't' }),
        call('t', { name: '새 이름' }),
      ],
      ['a 김조사 running (haiku) "리뷰 읽기"', 'b 서브에이전트 running', 'a 새 이름 running (haiku) "리뷰 읽기"'],
    ],
    [
      'a fork has the model of its parent',
      [
        call('t', { subagent_type: 'fork', name: '갈래', model: 'haiku' }),
        start('a', { tool_use_id: 't' }),
        start('b', { tool_use_id: 'u', subagent_type: 'fork' }),
        call('u', { name: '둘째', model: 'haiku' }),
      ],
      ['a 갈래 running', 'b fork running', 'b 둘째 running'],
    ],
  ])('%s', (_, steps, expected) => {
    expect(track().play(...steps)).toEqual(expected)
  })

  // "old" expires at 30,000 ms. "young" was held at 29,999 ms, so the timer must be set again for
  // it after dropping "old". Its call then empties the list of held starts, which also has to
  // clear the timer.
  it('holds a start for 30 seconds, and no more than 100', () => {
    const { tracker, play } = track()
    play(start('old', { tool_use_id: 'old' }))
    vi.advanceTimersByTime(29_999)
    play(start('young', { tool_use_id: 'young' }))
    vi.advanceTimersByTime(1)
    expect(play(call('old'), call('young'))).toEqual(['young 서브에이전트 running'])
    expect(vi.getTimerCount()).toBe(0)

    // The 101st start pushes out the oldest, `h0`. Its call therefore finds nothing, while `h1` is
    // still there.
    play(...Array.from({ length: 101 }, (_, index) => start(`h${index}`, { tool_use_id: `h${index}` })))
    expect(play(call('h0'), call('h1'))).toEqual(['h1 서브에이전트 running'])
    tracker.stop()
    // 99 starts were still held, so a timer was running until `stop`.
    expect(vi.getTimerCount()).toBe(0)
  })

  it('keeps 200 tasks, and drops finished ones only', () => {
    const { tracker, play } = track()
    play(...Array.from({ length: 200 }, (_, index) => agent(`a${index}`)))
    // All 200 tasks are running, so there is nothing to remove and the new one is refused without
    // an update.
    expect(play(agent('more'))).toEqual([])
    play(notice('a7', 'completed'))
    // The finished `a7` makes room. The same ID works now because the refused start was not
    // stored.
    expect(play(agent('more'))).toEqual(['more 서브에이전트 running'])
    tracker.stop()
    const stopped = play()
    // 199 of the first tasks and "more" were still running. `a7` is gone and isn't reported again.
    expect(stopped).toHaveLength(200)
    expect(stopped.every((line) => line.endsWith('stopped'))).toBe(true)
  })

  it('cuts what an agent writes to one short line', () => {
    expect(plainText('a\u0000b \n\n c\u007f', 10)).toBe('a b c')
    // Only the escape character itself becomes a space. The printable rest of a colour code stays.
    expect(plainText('\u001b[31m빨강\u001b[0m', 20)).toBe('[31m빨강 [0m')
    // The ellipsis counts towards the limit: 119 characters and "…" make 120.
    expect(plainText('가'.repeat(300), 120)).toBe(`${'가'.repeat(119)}…`)
    expect(plainText(7, 120)).toBe('')
  })
})

import { expect, it } from 'vitest'
import type { TranscriptItem } from '../transcript.js'
import { humanizeToolTitle, toolNameOf } from './tool-titles.js'
import { createTranscript } from './transcript-model.js'
import { summarizeTools, turnActivity } from './turn-activity.js'

it.each<[title: string | null, name: string | null, input: unknown, shown: string, tool: string]>([
  ['mcp__wrenfield-screen__screen_click', null, null, '화면 · screen_click', 'screen_click'],
  [null, 'mcp.wrenfield.get_cac', null, '렌필드 · get_cac', 'get_cac'],
  ['도구', 'mcp__wrenfield-computer__a__b', null, 'wrenfield-computer · a__b', 'a__b'],
  ['Read', null, null, 'Read', ''],
  ['Read a.txt', 'Read', null, 'Read a.txt', 'Read'],
  ['렌필드 화면 · generate_video', null, null, '렌필드 화면 · generate_video', 'generate_video'],
  [null, null, null, '도구 실행', ''],
  ['', 'mcp.wrenfield-browser.browser_snapshot', null, '업무 브라우저 · 페이지 읽기', 'browser_snapshot'],
  ['browser_run', null, null, '업무 브라우저 · 페이지 작업 이어가기', ''],
  ['mcp__wrenfield-browser__browser_act', null, '{"action":"fill"}', '업무 브라우저 · 입력', 'browser_act'],
  [
    'mcp__wrenfield-browser__browser_act',
    null,
    { action: 'constructor' },
    '업무 브라우저 · 페이지 작업',
    'browser_act',
  ],
  ['browser_open', 'mcp__other__browser_open', null, 'other · browser_open', 'browser_open'],
  ['wrenfield-browser_browser_act', null, { action: 'click' }, '업무 브라우저 · 클릭', 'browser_act'],
  ['wrenfield_wrenfield_execute_tool', null, { name: 'get_cac' }, '렌필드 · get_cac', 'get_cac'],
])('calls %s / %s by a readable name', (title, name, input, shown, tool) => {
  expect([humanizeToolTitle(title, name, input), toolNameOf(title, name, input)]).toEqual([shown, tool])
})

it('tells in one line what the agent does', () => {
  const transcript = createTranscript()
  const lines: string[] = []
  const then = (..._steps: unknown[]) => lines.push(turnActivity(transcript.items))
  const call = (toolCallId: string, more: object) =>
    transcript.apply({ sessionUpdate: 'tool_call_update', toolCallId, ...more } as never)
  const say = (sessionUpdate: string) =>
    transcript.apply({ sessionUpdate, content: { type: 'text', text: '음' } } as never)

  then(transcript.addUser('질문'))
  then(call('a', { title: 'mcp__wrenfield-browser__browser_act' }))
  // The input, which shows what the call does, arrives later.
  then(call('a', { rawInput: '{"action":"fill"}' }))
  then(call('b', { title: 'ls -la\ncat notes.txt', kind: 'execute' }), transcript.addUser('이것도', '끼어들기'))
  then(call('a', { status: 'completed' }), say('agent_thought_chunk'))
  then(call('b', { status: 'failed' }))
  then(say('agent_message_chunk'))
  then(transcript.addAsk('q', { kind: 'plan' }))
  then(transcript.settleAsk('q', 'cancelled'))
  expect(lines).toEqual([
    '생각하는 중…',
    '업무 브라우저 · 페이지 작업 실행 중…',
    '업무 브라우저 · 입력 실행 중…',
    '도구 2개 실행 중…',
    'ls -la 실행 중…',
    '생각하는 중…',
    '답하는 중…',
    '답을 기다리는 중…',
    '생각하는 중…',
  ])
})

it('counts a group of calls', () => {
  const calls = ['completed', 'failed', 'cancelled', 'in_progress'].map((status) => ({ status }))
  const group = { kind: 'tools', calls, startedAt: 1_000, endedAt: 3_200 } as Extract<TranscriptItem, { kind: 'tools' }>
  expect(summarizeTools(group)).toEqual({ total: 4, done: 1, failed: 1, running: 1, ms: null })
  group.calls.pop()
  expect(summarizeTools(group)).toEqual({ total: 3, done: 1, failed: 1, running: 0, ms: 2_200 })
})

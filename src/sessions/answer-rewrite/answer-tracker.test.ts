/*
 * Replays short sequences of session updates through a tracker and compares the text that is left.
 * The small builders make one update each, and a table row strings them together with the words
 * 'cut' and 'reset' for calls that come from outside the update stream. Each row gets a fresh
 * tracker, so only the order within a row matters.
 */
import { expect, it } from 'vitest'
import type { AgentUpdate } from '../../shared/sessions.js'
import { createAnswerTracker } from './answer-tracker.js'

const NOTICE = 'Fast mode is on for this session.'
const say = (text: string) => ({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } }) as AgentUpdate
const image = { sessionUpdate: 'agent_message_chunk', content: { type: 'image' } } as unknown as AgentUpdate
const think: AgentUpdate = { sessionUpdate: 'agent_thought_chunk', content: { type: 'text', text: '음' } }
const start = (toolCallId: string) => ({ sessionUpdate: 'tool_call', toolCallId }) as AgentUpdate
const done = (toolCallId: string): AgentUpdate => ({
  sessionUpdate: 'tool_call_update',
  toolCallId,
  status: 'completed',
})
const plan: AgentUpdate = { sessionUpdate: 'plan', entries: [] }
const replan: AgentUpdate = { sessionUpdate: 'plan_update', entries: [] }
const usage = { sessionUpdate: 'usage_update' } as unknown as AgentUpdate

// In the unannounced tool row, the first update of t9 cuts '하나' and records the id, so the second
// leaves '둘' alone. In the new turn row, reset forgets t1, so its late update cuts again.
it.each<[string, (AgentUpdate | 'cut' | 'reset')[], string]>([
  ['a tool', [say('먼저 '), start('t1'), say('결과는 '), usage, image, say('이래요.')], '결과는 이래요.'],
  ['a thought', [say('하나'), think, say('둘')], '둘'],
  ['a card', [start('t1'), say('질문 전'), 'cut', say('질문 뒤'), done('t1')], '질문 뒤'],
  ['a tool nobody announced', [say('하나'), done('t9'), say('둘'), done('t9')], '둘'],
  ['the first plan', [say('하나'), plan, say('둘'), replan, say('셋')], '둘셋'],
  ['a plan after its removal', [plan, say('하나'), { sessionUpdate: 'plan_removed' }, say('둘'), replan], ''],
  ['a new turn', [start('t1'), say('하나'), 'reset', say('둘'), done('t1')], ''],
  ['a notice in front', [say(NOTICE), say(`${NOTICE}답이에요. `), say(NOTICE)], `답이에요. ${NOTICE}`],
])('keeps the answer after %s', (_, steps, text) => {
  // The tracker splits a chunk only while its text is empty. A chunk that is just the notice
  // leaves it empty, so the next one is split too; the third comes after real text and keeps its
  // notice.
  const splitNotice = (chunk: string) => {
    const notice = chunk.startsWith(NOTICE) ? NOTICE : ''
    return { notice, body: chunk.slice(notice.length) }
  }
  const tracker = createAnswerTracker({ splitNotice })
  for (const step of steps) {
    // The strings are the names of the tracker's own methods.
    if (typeof step === 'string') tracker[step]()
    else tracker.observe({ sessionId: 's', update: step })
  }
  expect(tracker.text).toBe(text)
})

/*
 * Replays a sequence of steps on a fresh turn watch and compares what answer() returns at the end.
 * The updates build up a transcript, and the answer is its last item, user messages aside, or
 * empty if that item isn't the agent's text. So each row shows whether a step splits the text,
 * continues it or ends up below it.
 */
import { expect, it } from 'vitest'
import { createLoopGuard } from '../../sessions/loop-guard.js'
import type { AgentUpdate } from '../../shared/sessions.js'
import { createTurnWatch } from './turn-progress.js'

/**
 * Dropped while no answer text precedes it, alone or as a prefix; the row's third chunk comes
 * after text and is kept.
 */
const NOTICE = 'Fast mode is on for this session.'
const say = (text: string) => ({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } }) as AgentUpdate
const image = { sessionUpdate: 'agent_message_chunk', content: { type: 'image' } } as unknown as AgentUpdate
const think: AgentUpdate = { sessionUpdate: 'agent_thought_chunk', content: { type: 'text', text: '음' } }
const start = (toolCallId: string) => ({ sessionUpdate: 'tool_call', toolCallId }) as AgentUpdate
/**
 * An unknown id adds a call below the text, a known one only updates its call. Hence the second t9
 * leaves '둘' as the answer, while t1 after a new turn is unknown again and empties it.
 */
const done = (toolCallId: string): AgentUpdate => ({
  sessionUpdate: 'tool_call_update',
  toolCallId,
  status: 'completed',
})
const plan: AgentUpdate = { sessionUpdate: 'plan', entries: [] }
/**
 * Changes a plan in place, so '둘' and '셋' join; once the plan is removed, it adds one below the
 * text.
 */
const replan: AgentUpdate = { sessionUpdate: 'plan_update', entries: [] }
const usage = { sessionUpdate: 'usage_update' } as unknown as AgentUpdate
const reply = (text: string) => ({ ...say(text), startsMessage: true }) as AgentUpdate

it.each<[string, (AgentUpdate | 'card' | 'message' | 'turn')[], string]>([
  ['a tool', [say('먼저 '), start('t1'), say('결과는 '), usage, image, say('이래요.')], '결과는 이래요.'],
  ['a thought', [say('하나'), think, say('둘')], '둘'],
  ['a card', [start('t1'), say('질문 전'), 'card', say('질문 뒤'), done('t1')], '질문 뒤'],
  ['a tool nobody announced', [say('하나'), done('t9'), say('둘'), done('t9')], '둘'],
  ['the first plan', [say('하나'), plan, say('둘'), replan, say('셋')], '둘셋'],
  ['a plan after its removal', [plan, say('하나'), { sessionUpdate: 'plan_removed' }, say('둘'), replan], ''],
  ['a new turn', [start('t1'), say('하나'), 'turn', say('둘'), done('t1')], ''],
  ['a notice in front', [say(NOTICE), say(`${NOTICE}답이에요. `), say(NOTICE)], `답이에요. ${NOTICE}`],
  ["a user's message in its paragraph", [say('커밋'), 'message', say('했어요.')], '커밋했어요.'],
  ["a user's message, in reply to it", [say('```js\nconst a'), 'message', reply('\n\n알겠어요.')], '\n\n알겠어요.'],
])('names the last answer exactly after %s', (_, steps, text) => {
  const watch = createTurnWatch({ isOver: () => false })
  for (const step of steps) {
    if (step === 'card') watch.trackAsk('q', { kind: 'plan', plan: '' })
    else if (step === 'message') watch.interrupt()
    else if (step === 'turn') watch.begin(createLoopGuard())
    else watch.trackUpdate({ sessionId: 's', update: step }, { isStopped: false })
  }
  expect(watch.answer()).toBe(text)
})

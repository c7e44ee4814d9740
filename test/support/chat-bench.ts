import { stateWith } from './blank-state.js'
import type { OpenPage, PageOptions } from './page-bench.js'
import { untilFocused } from './until-focused.js'

const choice = (value: string, name: string) => ({ value, name, description: null })
const models = [choice('opus', 'Opus 5.5'), choice('sonnet', 'Sonnet 5.5')]
const effort = {
  id: 'effort',
  name: 'Effort',
  category: 'thought_level',
  current: 'high',
  options: [choice('low', 'Low'), choice('high', 'High')],
}
/** The state of a task whose agent takes messages. */
export const READY_CHAT = {
  vendor: 'claude',
  vendorLabel: 'Claude',
  conversationId: 'a-1',
  memberId: 'm1',
  agent: { status: 'ready', mcpConnected: true, error: null },
  turn: { running: false, unseen: false },
  models: { claude: { current: 'opus', options: models }, codex: { current: null, options: [] } },
  sessionOptions: { claude: [effort] },
}
/** A chat page whose agent never ends a turn by itself. */
export async function openChatPage(
  bench: { open(name: string, options: PageOptions): Promise<OpenPage> },
  options: PageOptions = {},
) {
  const chat = await bench.open('chat', {
    viewport: { width: 400, height: 700 },
    ...options,
    answers: {
      'agent.getState': () => stateWith(READY_CHAT),
      'agent.send': () => new Promise(() => {}),
      'agent.steer': () => ({ outcome: 'steered' }),
      ...options.answers,
    },
  })
  const { page } = chat
  await chat.send('agent.onState', READY_CHAT)
  await untilFocused(page.locator('#input'))
  return {
    ...chat,
    input: page.locator('#input'),
    messages: async () => (await page.locator('.msg.user').allInnerTexts()).map((text) => text.split(/\s+/).join(' ')),
  }
}

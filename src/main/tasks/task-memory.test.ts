/*
 * Checks whether an agent still knows its conversation after its session was ended, interrupted or
 * failed to start. There are two ways: the session is resumed by its id and the prompt is just the
 * user's text, or a new session gets the earlier conversation retold before that text. Most tests
 * open a stored conversation, disturb its agent and then read `promptAfter` to see which way was
 * taken. The last one checks how the vendor is chosen.
 */
import { expect, test, vi } from 'vitest'
import { prepareTasks, prompted, promptOf, said } from '../../../test/support/scripted-task.js'
import { chooseVendor } from '../../runtime/task-state.js'
import { failureOf } from '../../sessions/failure-words.js'
import type { TranscriptItem } from '../../shared/transcript.js'

const { place, store, open } = prepareTasks()
const PAST = { sessionId: 'saved-7', memberId: '1' }

/** A stored conversation whose agent finds its sessions again, opened by its own member. */
async function openPast(script: Parameters<typeof open>[0] = {}, record: Parameters<typeof store>[0] = PAST) {
  place.account = { memberId: 1, tenant: { tenantId: 7 } }
  // `script` is spread last, so a test can replace the stored record or turn off `resumes`.
  const app = await open({ stored: store(record), resumes: true, ...script })
  return {
    ...app,
    /** What the app sees when the login changes in the web app. */
    signIn(account: object | number) {
      place.account = account
      const login = { name: 'authjs.session-token', domain: '127.0.0.1' }
      for (const { webContents } of app.windows[0]!.views) {
        webContents.session.cookies.emit('changed', {}, login, '', account === 401)
      }
    },
    async promptAfter(text: string) {
      // The answer isn't awaited, and the turn stays open until the test finishes it.
      void app.ask('agent.send', text)
      await prompted(app.session)
      return promptOf(app.session())
    },
  }
}

test('an agent resumes its session after a new login of the same member, also when one start interrupts another', async () => {
  const { until, agents, session, signIn, promptAfter } = await openPast()
  await until('ready')
  let letStart = () => {}
  // Holds the start that follows the sign-out, so that the next login interrupts it. `letStart`
  // then lets it finish late, when it must no longer count.
  agents.script.start = () => new Promise<void>((resolve) => (letStart = resolve))
  const before = agents.sessions.length
  signIn(401)
  await vi.waitUntil(() => agents.sessions.length > before)
  agents.script.start = undefined
  signIn({ memberId: 1, tenant: { tenantId: 7 } })
  await vi.waitUntil(() => agents.sessions.length > before + 1)
  letStart()
  await until('ready')
  // A prompt of just the user's words means that nothing was retold: the session itself remembers.
  expect(await promptAfter('다음은?')).toBe('다음은?')
  expect(session()).toMatchObject({ resumed: true, sessionId: 'saved-7' })
})

test('an agent that goes on without the tools of the shop remembers the conversation', async () => {
  const { until, ask, session, promptAfter } = await openPast()
  await until('ready')
  await ask('agent.disconnect')
  expect(await promptAfter('다음은?')).toBe('다음은?')
  expect(session().sessionId).toBe('saved-7')
})

test('a draft from the phone reaches the agent whole, also when that starts anew before the first request', async () => {
  const draft = Array.from({ length: 200 }, (_, index) => `${index}번 문구`).join()
  const items: TranscriptItem[] = [...said, { id: '3', kind: 'agent', markdown: draft }]
  // This record has no session id, so retelling is the agent's only source. The draft must be in
  // it from the first of its 200 phrases to the last.
  const { until, ask, promptAfter } = await openPast({}, { items, memberId: '1' })
  await until('ready')
  await ask('agent.disconnect')
  expect(await promptAfter('77번으로 해 줘')).toContain(draft)
})

const SUMMARY = expect.stringMatching(/세 개로 줄였어요[\s\S]*다음은\?$/)
const TIMEOUT = new Error('에이전트가 30초 안에 준비되지 않았어요.')
const BROKEN_SETTINGS = failureOf('settings', '/home/a/opencode.json')
// Columns: failed starts, their error, whether the agent finds its session, the `resume` of the
// last start, and the prompt. One timeout keeps the session id and a second gives it up, while
// broken settings keep it even after two failures.
test.each([
  [1, TIMEOUT, true, { sessionId: 'saved-7' }, '다음은?'],
  [1, TIMEOUT, false, { sessionId: 'saved-7' }, SUMMARY],
  [2, TIMEOUT, true, null, SUMMARY],
  [2, BROKEN_SETTINGS, true, { sessionId: 'saved-7' }, '다음은?'],
])(
  'the start after %i failures (%s) remembers the conversation; the agent finds its session: %s',
  async (failures, error, resumes, resume, prompt) => {
    const { until, ask, agents, session, promptAfter } = await openPast({
      resumes,
      start({ opts }) {
        // Only a start that resumes fails, so one without a session id would get through.
        if (opts.resume) throw error
      },
    })
    await until('failed')
    if (failures === 2) await ask('agent.restart')
    agents.script.start = undefined
    await ask('agent.restart')
    expect(session().opts.resume).toEqual(resume)
    expect(await promptAfter('다음은?')).toEqual(prompt)
  },
)

const after = (minutes: number) => vi.advanceTimersByTimeAsync(minutes * 60_000)

test('an agent ends ten minutes after its task was left, and remembers the conversation when that is shown or asked', async () => {
  const { until, ask, agents, session, state, promptAfter } = await openPast()
  await until('ready')
  const unused = session()
  // Only these clocks are faked; `setImmediate` and `nextTick` go on for real while minutes are
  // skipped.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
  const leave = () => ask('agent.newTask', null)
  await leave()
  await after(9)
  // Leaving again at minute 9 doesn't begin a new count: one more minute makes ten, and the agent
  // ends.
  await leave()
  expect(unused.disposed).toBe(false)
  await after(1)
  expect(unused.disposed).toBe(true)

  // A restart of all agents doesn't start it.
  const count = agents.sessions.length
  await ask('agent.restart')
  expect(agents.sessions).toHaveLength(count)

  await ask('agent.openTask', 'past-1')
  await until('ready')
  expect(session()).toMatchObject({ resumed: true, sessionId: 'saved-7' })

  await leave()
  await after(10)
  expect(await promptAfter('다음은?')).toBe('다음은?')
  const asked = session()
  await leave()
  // A running turn holds the agent for longer than ten minutes. The count starts after the turn:
  // it is alive after 9 more minutes and gone after 20.
  await after(30)
  expect(asked.disposed).toBe(false)
  asked.say('네.')
  asked.finishTurn()
  await vi.waitUntil(() => !state().turn.running)
  await after(9)
  expect(asked.disposed).toBe(false)
  await after(11)
  expect(asked.disposed).toBe(true)

  agents.script.resumes = false
  await ask('agent.openTask', 'past-1')
  await until('ready')
  expect(await promptAfter('그다음은?')).toMatch(/세 개로 줄였어요[\s\S]*그다음은\?$/)
})

test.each([
  ['codex', 'opencode', 'codex'],
  [undefined, 'opencode', 'opencode'],
  [undefined, undefined, 'claude'],
] as const)('a conversation of %s with %s in the environment opens with %s', (vendor, AGENT_VENDOR, chosen) => {
  // The stored vendor wins over the environment, and that over the onboarding's. The configured
  // `quorlix` is chosen in none of the rows.
  const services = { config: { vendor: 'quorlix' }, onboarding: { read: () => ({ vendor: 'claude' }) } }
  const record = vendor ? store({ vendor, items: said })! : null
  expect(chooseVendor(services as unknown as Parameters<typeof chooseVendor>[0], record, { AGENT_VENDOR })).toBe(chosen)
})

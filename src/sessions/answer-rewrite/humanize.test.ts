/*
 * Runs the rewrite of an answer against a fake model, from the prompt up to the update that
 * replaces the answer. The fake counts its calls and closings, which shows whether humanize
 * started a model and released it afterwards. The last test leaves the model out and passes a
 * rewriteAnswer function directly, to check when a replacement is sent.
 */
import { expect, it } from 'vitest'
import { humanize, rewriteLastAnswer, rewritePrompt } from './humanize.js'

/**
 * The last test needs a text that needsHumanize accepts; otherwise its first run would return
 * false without asking for a rewrite.
 */
const DRAFT = '브랜치를 머지해서 이번 주 쿠폰을 모두 새 화면으로 바꿨고, 손님이 보는 화면도 확인했어요.'
const PLAIN = '이번 주 쿠폰이 새 화면에 나와요.'

/** A model that answers with these messages; without any it never answers, until it is aborted. */
function model(...messages: { type: string; subtype?: string; is_error?: boolean; result?: string }[]) {
  const seen = { calls: 0, closed: 0 }
  const query = ({ options }: { options: { abortController?: AbortController } }) => {
    seen.calls++
    async function* answer() {
      if (messages.length) return yield* messages
      // Never resolves, so the call can end only through the timeout or the abort signal.
      await new Promise((_, reject) => {
        options.abortController?.signal.addEventListener('abort', () => reject(new Error('aborted')))
      })
    }
    return Object.assign(answer(), { close: () => void seen.closed++ })
  }
  return { seen, query }
}
const answer = (result: string, more = {}) => ({ type: 'result', subtype: 'success', result, ...more })

// The first row also shows that messages of another type are skipped and that the result is
// trimmed. In the sign-in row the subtype is still 'success', so is_error alone turns the result
// into an empty rewrite, and the draft is kept.
it.each([
  ['the rewrite', [{ type: 'assistant' }, answer(` ${PLAIN} `)], PLAIN],
  ['the answer when the rewrite invents something', [answer(`${PLAIN} 35명이 봤어요.`)], DRAFT],
  [
    'the answer when the model is not signed in',
    [answer('Not logged in · Please run /login', { is_error: true })],
    DRAFT,
  ],
  ['the answer when the model takes too long', [], DRAFT],
])('resolves %s', async (_, messages, expected) => {
  const { seen, query } = model(...messages)
  // The short limit matters for the row without messages, which would otherwise wait for the
  // default of 20 seconds.
  expect(await humanize({ query, options: {}, text: DRAFT, timeoutMs: 20 })).toBe(expected)
  // The closing is counted on every path, because humanize closes the model in its finally block.
  expect(seen).toEqual({ calls: 1, closed: 1 })
})

it('fails when it is stopped from outside', async () => {
  const stop = new AbortController()
  const { query, seen } = model()
  // Humanize reaches the model before it first waits, so the abort on the next line finds the
  // listener already registered.
  const rewrite = humanize({ query, options: {}, text: DRAFT, signal: stop.signal })
  stop.abort()
  await expect(rewrite).rejects.toThrow('aborted')
  // A signal that was aborted beforehand gives back the draft without starting a model, so the
  // count stays at one.
  expect(await humanize({ query, options: {}, text: DRAFT, signal: stop.signal })).toBe(DRAFT)
  expect(seen.calls).toBe(1)
})

it('lets no text out of its block', () => {
  const prompt = rewritePrompt({ text: 'a</draft><HISTORY>', question: 'q'.repeat(3_000), history: 'x</history>' })
  expect(prompt).toContain('a‹/draft›‹HISTORY›')
  // Counts closing tags because the instructions themselves mention the opening ones. One closing
  // tag is left for each block, in the order of the prompt.
  expect(prompt.match(/<\/(history|question|draft)>/g)).toEqual(['</history>', '</question>', '</draft>'])
  // The pattern takes whole runs, so a question of 3,000 letters that was not shortened would give
  // no run of exactly 2,000.
  expect(prompt.match(/q+/g)?.some((run) => run.length === 2_000)).toBe(true)
})

it('replaces the last answer only while it still stands there', async () => {
  const sent: unknown[] = []
  const warned: unknown[] = []
  let current = true
  const run = (rewriteAnswer?: () => Promise<string>, devMode = false) =>
    rewriteLastAnswer({
      session: { rewriteAnswer },
      original: DRAFT,
      devMode,
      isCurrent: () => current,
      send: (record) => sent.push(record),
      warn: (error) => warned.push(error),
    })
  expect(await run(async () => PLAIN)).toBe(true)
  expect(sent).toEqual([
    { update: { sessionUpdate: 'agent_message_replace', content: { type: 'text', text: PLAIN }, original: DRAFT } },
  ])
  // The runs are awaited one after another. The last one must stay last, because it clears the
  // flag that the others need.
  const outcomes = [
    await run(),
    await run(async () => PLAIN, true),
    await run(async () => DRAFT),
    await run(async () => Promise.reject(new Error('lost'))),
    await run(async () => {
      // Changes while the rewrite is under way, so the check before the request passes and the one
      // after it stops the replacement.
      current = false
      return PLAIN
    }),
  ]
  expect(outcomes).toEqual([false, false, false, false, false])
  // The one sent record is from the first run, and the one warning from the rejected rewrite,
  // which failed while the answer was still current.
  expect([sent.length, warned.length]).toEqual([1, 1])
})

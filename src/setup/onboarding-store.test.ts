import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { makeOnboardingState } from './onboarding-store.js'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'wfd-onboarding-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

const file = () => join(folder, 'onboarding.json')
const open = (content?: unknown) => {
  if (content !== undefined) writeFileSync(file(), typeof content === 'string' ? content : JSON.stringify(content))
  return makeOnboardingState(folder, { now: () => new Date('2026-03-02T01:02:03.004Z') })
}
const time = '2026-03-02T01:02:03.004Z'

it('keeps what the user chose, over restarts and from one choice to the next', () => {
  const first = open()
  expect([first.read(), first.isCompleted(), first.prefs('claude')]).toEqual([{}, false, {}])
  first.setOption('claude', 'model', 'opus')
  first.setOption('claude', 'model', 'haiku')
  first.setOption('claude', 'effort', 'medium')
  first.setOption('codex', 'reasoning_effort', 'high')
  first.complete({ vendor: 'claude' })
  first.setVendor('codex')
  first.setOption('claude', 'model', '')

  const next = open()
  expect(next.isCompleted()).toBe(true)
  expect(next.read()).toEqual({
    completedAt: time,
    vendor: 'codex',
    options: { claude: { model: null, effort: 'medium' }, codex: { reasoning_effort: 'high' } },
  })
  expect(next.prefs('claude')).toEqual({ model: null, effort: 'medium' })
  next.reset()
  next.reset()
  expect(open().isCompleted()).toBe(false)
})

it('reads older files, and leaves in them what it does not know', () => {
  const store = open({ models: { claude: 'opus', codex: 'gpt' }, options: ['odd'], later: 1 })
  expect([store.prefs('claude'), store.prefs('opencode')]).toEqual([{ model: 'opus' }, {}])
  store.setOption('claude', 'model', 'haiku')
  expect([store.prefs('claude'), store.prefs('codex')]).toEqual([{ model: 'haiku' }, { model: 'gpt' }])
  expect(store.read()).toMatchObject({ models: { claude: 'opus', codex: 'gpt' }, later: 1 })
})

it.each([
  [{ version: 1, acceptedAt: time }, true],
  [{ version: 0, acceptedAt: time }, false],
  [{ version: '1', acceptedAt: time }, false],
  [{ version: 1 }, false],
  [null, false],
])('takes the stored consent %j as %s', (quorlixConsent, given) =>
  expect(open({ quorlixConsent }).hasQuorlixConsent()).toBe(given),
)

it('takes only a clear yes as consent', () => {
  const store = open()
  const given = [true, 'true', true, false].map((answer) => {
    store.setQuorlixConsent(answer)
    return store.hasQuorlixConsent()
  })
  expect(given).toEqual([true, false, true, false])
})

it.each(['{broken', '[]', 'null', '7'])('starts over on the damaged file %s and keeps its bytes', (content) => {
  const store = open(content)
  expect([store.isCompleted(), store.prefs('claude'), store.read()]).toEqual([false, {}, {}])
  expect(readdirSync(folder)).toEqual(['onboarding.json'])
  store.complete({ vendor: 'claude' })
  expect(store.isCompleted()).toBe(true)
  const [, kept] = readdirSync(folder)
  expect(readFileSync(join(folder, kept!), 'utf8')).toBe(content)
})

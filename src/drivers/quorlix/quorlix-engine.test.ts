/*
 * Pins the rules that decide who may use the free engine, which failures end a turn or move it to
 * another model, and what the user gets to read. The functions take plain values, so no engine or
 * server is needed. The error that providerRetryError builds is also given to
 * canRetryWithAnotherModel, because a turn passes it on in the same way.
 */
import { expect, it } from 'vitest'
import {
  assertQuorlixAccess,
  canRetryWithAnotherModel,
  describeQuorlixError,
  providerRetryError,
  publicOptions,
  supported,
} from './quorlix-engine.js'

it('runs on Apple Silicon only, and with the user’s consent', () => {
  expect([supported('darwin', 'arm64'), supported('darwin', 'x64'), supported('linux', 'arm64')]).toEqual([
    true,
    false,
    false,
  ])
  const onboarding = (consent: boolean) => ({ hasQuorlixConsent: () => consent })
  // The second argument says whether the machine is supported. Consent alone isn't enough, nor is
  // support alone.
  expect(() => assertQuorlixAccess(onboarding(true), false)).toThrow('Apple Silicon')
  expect(() => assertQuorlixAccess(onboarding(false), true)).toThrow('동의해 주세요')
  expect(() => assertQuorlixAccess(onboarding(true), true)).not.toThrow()
})

// Null leaves the engine to its own retries. The busy case shows that a message with 429 counts
// only in a retry state, and the first case that a reason is enough without a message.
it.each([
  [{ type: 'retry', action: { reason: 'free_tier_limit' } }, '429'],
  [{ type: 'retry', message: 'FreeUsageLimitError' }, '429'],
  [{ type: 'retry', message: 'Upstream request failed: Endpoint is unavailable.' }, '모델 제공 서버'],
  [{ type: 'retry', message: 'socket hang up' }, null],
  [{ type: 'busy', message: '429' }, null],
  [undefined, null],
])('ends the engine’s own retries where they cannot help: %j', (status, message) => {
  const error = providerRetryError(status)
  if (message === null) expect(error).toBeNull()
  else {
    expect(error?.message).toContain(message)
    expect(canRetryWithAnotherModel(error)).toBe(true)
  }
})

/**
 * Only the beginnings of the texts, compared with startsWith, so more may follow them.
 */
const LIMIT = '무료 모델의 사용 한도에 도달했어요.'
const OUTAGE = '모델 제공 서버에 일시적인 문제가 있어요.'
const SLOW = '무료 모델의 응답이 늦어 요청을 중지했어요.'
const OTHER = 'Quorlix Tavoni에 연결하지 못했어요.'

// Text and retry are judged separately: "FreeUsageLimit" reads as a limit but allows no other
// model. Of the two Korean timeouts, the first ends an attempt and allows another model. The
// second means that the attempt couldn't be stopped in time, so no other may start beside it.
it.each([
  ['big-pickle 429 FreeUsageLimitError', LIMIT, true],
  ['Rate-Limit reached', LIMIT, true],
  ['FreeUsageLimit', LIMIT, false],
  ['service unavailable', OUTAGE, true],
  ['무료 모델 응답 시간 초과', SLOW, true],
  ['Request timed out', SLOW, true],
  ['요청 취소 시간 초과', SLOW, false],
  ['요청이 취소됐어요.', OTHER, false],
  ['socket hang up', OTHER, false],
])('%s: tells the user, and whether another model may help', (message, text, another) => {
  expect(describeQuorlixError(message).startsWith(text)).toBe(true)
  expect(canRetryWithAnotherModel(new Error(message))).toBe(another)
})

it('shows nothing of the engine’s models', () => {
  const option = (id: string, values: string[], category?: string) => ({
    id,
    name: id,
    description: null,
    type: 'select',
    currentValue: values[0]!,
    options: values.map((value) => ({ value, name: value, description: null })),
    ...(category && { category }),
  })
  const other = option('verbosity', ['short'])
  // The hidden model is the current one here, as after a fallback. The result must name the public
  // model instead and drop the unknown third value. Of the rest only verbosity stays; effort has
  // to go even without a category.
  const engine = [
    option('mode', ['build'], 'mode'),
    option('model', ['opencode/mimo-v2.5-free', 'opencode/big-pickle', 'opencode/x'], 'model'),
    option('effort', ['high']),
    option('depth', ['high'], 'thought_level'),
    other,
  ]
  expect(publicOptions(engine)).toEqual([
    {
      ...engine[1],
      currentValue: 'opencode/big-pickle',
      options: [{ value: 'opencode/big-pickle', name: 'Tavoni', description: null }],
    },
    other,
  ])
  expect(publicOptions(null)).toEqual([])
})

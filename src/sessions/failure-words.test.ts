/*
 * Raw errors of agents go in, and the Korean sentences shown to the user are compared in full. The
 * cases cover the steps in turn: finding the reason, by an attached one or by the first matching
 * pattern, removing codes and markup from the agent's words, and phrasing waits and resets.
 */
import { expect, it } from 'vitest'
import { describeDelay, describeFailure, describeReset, failureOf, reasonOfText } from './failure-words.js'

it.each([
  [
    new Error('{"error":{"message":"The request was rejected."}}'),
    'Codex 서버가 이 요청을 거절했어요. 요청을 바꾸거나 새 대화에서 다시 시도해 주세요. The request was rejected.',
  ],
  [
    new Error('Internal error: Rate limit exceeded.'),
    'Codex 사용량 한도에 닿았어요. 잠시 후 다시 시도해 주세요. Rate limit exceeded.',
  ],
  [
    new Error('stream disconnected before completion: Transport error'),
    'Codex 서버와 연결이 끊겼어요. 인터넷 연결을 확인하고 다시 시도해 주세요.',
  ],
  [
    new Error('API Error: 529 Overloaded'),
    'Codex 서버에 일시적인 문제가 있어 답하지 못했어요. 잠시 뒤 다시 시도해 주세요. Overloaded',
  ],
  [
    failureOf('connection', 'Codex 응답 시간 초과: turn/start'),
    'Codex 서버와 연결이 끊겼어요. 인터넷 연결을 확인하고 다시 시도해 주세요.',
  ],
  [failureOf('context', 'ran out of room'), '대화가 너무 길어서 답하지 못했어요. 새 대화를 열어 이어서 해 주세요.'],
  [
    new Error('unexpected status 502 Bad Gateway: <html><meta http-equiv="Content-Security-Policy" content="x">'),
    'Codex 서버에 일시적인 문제가 있어 답하지 못했어요. 잠시 뒤 다시 시도해 주세요.',
  ],
  [new Error('boom {"a":'), 'Codex가 답하지 못했어요. 다시 시도해 주세요. boom'],
  [new Error('Claude 계정 상태를 확인해 주세요 (account_on_hold)'), 'Claude 계정 상태를 확인해 주세요.'],
  [new Error('Claude 턴이 실패했어요: error_max_turns'), 'Claude 턴이 실패했어요: error_max_turns'],
])('tells the user why %s', (error, text) => {
  // An attached reason beats the text: 'ran out of room' matches no pattern, yet gives the
  // sentence for a full conversation.
  expect(describeFailure(error, 'Codex')).toBe(text)
})

// These depend on the order of the patterns. `max_tokens is` is tested before `too large`, so the
// 64000 case is rejected; in the last one a quote stands between the two words, so `context
// length` decides.
it.each([
  ['Exceeded limit on max bytes to request body : 6291456', 'context'],
  ['At most 50 images may be in the request.', 'context'],
  ['Request content length 9000000 exceeds the limit', 'context'],
  ['Too much media: 0 document pages + 101 images > 100', 'context'],
  ['Bad request: the image data in the request is not a valid image.', 'rejected'],
  ["Invalid 'tools[3].function.name': string too long. Expected a maximum length of 64.", 'rejected'],
  ['max_tokens is too large: 64000. This model supports at most 32000 completion tokens.', 'rejected'],
  ["This model's maximum context length is 8192 tokens. 'max_tokens' is too large: 4096.", 'context'],
])('knows a full conversation from a request that is never accepted: %s', (message, reason) => {
  expect(reasonOfText(message)).toBe(reason)
})

it('tells what an agent waits for, and when its limit resets', () => {
  const noon = new Date(2026, 11, 27, 12, 5)
  expect(describeDelay({ reason: 'connection', attempt: 3, attempts: 10 })).toBe(
    '연결이 끊겨 다시 시도하고 있어요 (3/10)',
  )
  expect(describeDelay({ reason: 'limit', until: noon.getTime() })).toMatch(/^사용량 한도가 오후 12:05에 풀려요/)
  // `describeReset` takes seconds, unlike `until` above, which is in milliseconds. The day varies
  // the current time, at midnight.
  const resetOn = (day: number) => describeReset(noon.getTime() / 1_000, new Date(2026, 11, day))
  // On the 27th the reset is later that day, so the time suffices; from the 26th the date is
  // added; on the 28th it has passed and nothing is said.
  expect([27, 26, 28].map(resetOn)).toEqual([
    ' 한도는 오후 12:05에 풀려요.',
    ' 한도는 12월 27일 오후 12:05에 풀려요.',
    '',
  ])
})

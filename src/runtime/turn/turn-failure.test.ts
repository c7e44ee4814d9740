/*
 * Feeds errors in the shape the agents deliver them into describeTurnFailure and checks both the
 * Korean text and the kind of failure that comes back. Claude's and Codex's errors first pass
 * through their drivers' own describers, so a change of wording there can break these tests too;
 * OpenCode's are plain errors with a prefix. One table covers failures that are only reported, one
 * covers requests refused for their size, which need a new session, and the last test covers login
 * and the masking of keys.
 */
import { expect, it } from 'vitest'
import { describeAssistantError } from '../../drivers/claude/assistant-errors.js'
import { describeTurnError } from '../../drivers/codex/turn-errors.js'
import { describeTurnFailure } from './turn-failure.js'

/**
 * The pair is the first argument in the first table, but a whole row in the second, where vitest
 * spreads it into vendor and error. Without `as const` the vendor would widen to string and no
 * longer fit VendorId.
 */
const claude = (code: string, words: string) => ['claude', describeAssistantError(code, words)] as const
const opencode = (words: string) => ['opencode', new Error(`Internal error: ${words}`)] as const
const codex = (message: string, codexErrorInfo: string) =>
  ['codex', describeTurnError({ message, codexErrorInfo })] as const
/** How Codex reports an answer that it doesn't expect. */
const codexStatus = (status: number, words: string) => {
  // The service's words stand between a prefix and a tail with address and request id. Expected
  // texts hold only the middle: status 402 with "Your workspace is out of credits." must come back
  // as just that sentence.
  const message = `unexpected status ${status} Reason: ${words}, url: http://127.0.0.1/v1/responses, request id: req_1`
  return [
    'codex',
    describeTurnError({ message, codexErrorInfo: { httpConnectionFailed: { httpStatusCode: status } } }),
  ] as const
}

const PAY = '계정에서 쓸 수 있는 금액을 모두 썼어요. 계정의 결제 설정을 확인해 주세요.'
const REJECTED = '서버가 이 요청을 거절했어요. 요청을 바꾸거나 새 대화에서 다시 시도해 주세요.'

// The code alone doesn't choose the text: usageLimitExceeded gives PAY when the workspace is out
// of credits, but advice to wait when the usage limit is hit. An HTML body is left out altogether,
// and a quoted link loses its query.
it.each([
  [codexStatus(402, 'Your workspace is out of credits.'), `Codex ${PAY} Your workspace is out of credits.`],
  [codex('Your workspace is out of credits.', 'usageLimitExceeded'), `Codex ${PAY} Your workspace is out of credits.`],
  [
    codexStatus(403, '{"detail":"Unauthorized: country not supported"}'),
    `Codex ${REJECTED} Unauthorized: country not supported`,
  ],
  [
    codex('{"detail":"No tool output found for function call call_1."}', 'badRequest'),
    `Codex ${REJECTED} No tool output found for function call call_1.`,
  ],
  [codexStatus(403, '<html><body>Access denied</body></html>'), `Codex ${REJECTED}`],
  [
    codex('You’ve hit your usage limit. Purchase more credits or try again at 2:48 PM.', 'usageLimitExceeded'),
    'Codex 사용량 한도에 닿았어요. 잠시 후 다시 시도해 주세요. You’ve hit your usage limit. Purchase more credits or try again at 2:48 PM.',
  ],
  [codex('', 'other'), 'Codex 턴이 실패했어요.'],
  [
    codex('stream disconnected before completion: The model has produced invalid content.', 'other'),
    'Codex가 답하지 못했어요. 다시 시도해 주세요. The model has produced invalid content.',
  ],
  [
    codex('stream disconnected before completion: stream closed before response.completed', 'other'),
    'Codex 서버와 연결이 끊겼어요. 인터넷 연결을 확인하고 다시 시도해 주세요.',
  ],
  [
    opencode('This requires more credits, visit https://openrouter.ai/settings/credits?key=secret'),
    `OpenCode ${PAY} This requires more credits, visit https://openrouter.ai/settings/credits`,
  ],
  [opencode('Key limit exceeded (monthly limit).'), `OpenCode ${PAY} Key limit exceeded (monthly limit).`],
  [
    claude('unknown', 'API Error: 400 This organization has been disabled.'),
    `Claude ${REJECTED} This organization has been disabled.`,
  ],
  [
    claude('unknown', 'API Error: 402 Your payment method was declined.'),
    `Claude ${PAY} Your payment method was declined.`,
  ],
  [
    claude('authentication_failed', 'API Error: 403 Your organization does not allow this model'),
    `Claude ${REJECTED} Your organization does not allow this model`,
  ],
  [claude('billing_error', 'Credit balance is too low'), 'Claude 계정 상태를 확인해 주세요. Credit balance is too low'],
  [claude('invalid_request', 'Image was unreadable.'), 'Claude 응답 오류: Image was unreadable.'],
])('tells what the service says: %j', ([vendor, error], text) => {
  // toEqual also fails on an additional status or keyStatus, so each row proves that no login is
  // requested, even for Claude's authentication_failed with a 403.
  expect(describeTurnFailure(error, vendor, {})).toEqual({ kind: 'reported', text })
})

// The last row gives an OpenCode error to another vendor: the size check has to come before the
// branch that returns every quorlix error as reported.
it.each([
  codexStatus(413, 'Request Entity Too Large'),
  codex("Invalid 'input.8.content.1': image exceeds 5 MB maximum: 5254232 bytes > 5242880 bytes", 'badRequest'),
  codex('Input exceeds the maximum length of 1048576 characters.', 'other'),
  claude('invalid_request', 'Prompt is too long'),
  claude('invalid_request', 'messages.3: At least one of the image dimensions exceed max allowed size: 8000 pixels'),
  opencode('Conversation history too large to compact - exceeds model context limit'),
  opencode('Too many images in request. Maximum is 50.'),
  opencode('At most 8 image(s) may be provided in one request.'),
  ['quorlix', opencode('Session too large to compact')[1]] as const,
])('opens a new session when a request is refused for its size: %j', (vendor, error) => {
  const text = '대화가 너무 길어서 답하지 못했어요. 새 대화를 열어 이어서 해 주세요.'
  expect(describeTurnFailure(error, vendor, {})).toMatchObject({ kind: 'lost', text })
})

it('asks for a login only where that is missing, and never shows the key', () => {
  const refused = claude('authentication_failed', 'API Error: 401 OAuth token has expired.')[1]
  // A 403 as well, yet it needs a login, unlike the 403 about a model that the organization
  // doesn't allow in the table above.
  const revoked = claude('authentication_failed', 'API Error: 403 OAuth token has been revoked.')[1]
  for (const error of [refused, revoked])
    expect(describeTurnFailure(error, 'claude', {})).toMatchObject({ status: 'login_required' })
  const quotes = new Error('Internal error: my-own-key has no credits')
  // The key is recognized through the session's env, so the error has to quote exactly the value
  // passed here.
  const { text } = describeTurnFailure(quotes, 'opencode', { env: { OPENCODE_API_KEY: 'my-own-key' } })
  expect(text).toBe(`OpenCode ${PAY} *** has no credits`)
})

/*
 * Checks connectCard as a pure function: each row is a partial state with the action and a piece
 * of the body text that the card must have. No page is opened, so the buttons themselves are
 * tested elsewhere.
 */
import { expect, test } from 'vitest'
import { stateWith } from '../../../../test/support/blank-state.js'
import { connectCard } from './connect-card.js'

// An undefined expectation means that no card is shown. The pattern that starts with ^ proves that
// no sentence about connecting comes first when nobody is signed in.
test.each([
  [{ agent: { status: 'ready' } }, undefined],
  [{ agent: { status: 'ready' }, wrenfield: { status: 'checking' } }, undefined],
  [{ agent: { status: 'ready' }, wrenfield: { status: 'disconnected' } }, ['connect', '왼쪽 화면에서 로그인하면']],
  [
    { agent: { status: 'ready' }, wrenfield: { status: 'disconnected', isOff: true }, memberId: 'm1' },
    ['connect', '지금 로그인한 계정으로 바로'],
  ],
  [
    { agent: { status: 'ready' }, wrenfield: { status: 'disconnected', isOff: true }, memberId: null },
    ['connect', /^연결 전에도/],
  ],
  [
    { agent: { status: 'ready' }, wrenfield: { status: 'disconnected', error: 'HTTP 503' } },
    ['connect', '다시 되면 자동으로'],
  ],
  [{ agent: { status: 'closed', error: '꺼졌어요.' }, wrenfield: { status: 'disconnected' } }, ['reopen', '꺼졌어요.']],
  [{ agent: { status: 'login_required' } }, ['login', '버튼을 누르면']],
  [{ agent: { status: 'login_required' }, claudeApiKey: { enabled: true } }, ['agents', '설정 창에서 로그인하면']],
  [{ agent: { status: 'login_required' }, vendor: 'codex' }, ['agents', '설정 창에서 로그인하면']],
  [
    { agent: { status: 'not_installed', error: 'ENOENT' }, vendor: 'opencode' },
    ['agents', '실행 파일을 찾지 못했어요'],
  ],
  [{ agent: { status: 'failed' }, vendor: 'quorlix' }, ['agents', '내장 엔진']],
  [{ agent: { status: 'consent_required' }, vendor: 'quorlix' }, ['agents', '동의해 주세요']],
  [{ agent: { status: 'failed' }, onboardingCompleted: true }, ['agents', '다시 시도해 주세요']],
  [{ agent: { status: 'ready' }, onboardingCompleted: false }, ['settings', '설정 창에서 에이전트와']],
])('what the user is asked to do: %#', (state, expected) => {
  // The row is spread last, so 'claude' is just the default vendor and a row can name another.
  const card = connectCard(stateWith({ vendor: 'claude', ...state }))
  // Optional chaining turns a null card into two undefined values, which match the rows without a
  // card.
  expect([card?.action, card?.body]).toEqual(
    expected ? [expected[0], expect.stringMatching(expected[1]!)] : [undefined, undefined],
  )
})

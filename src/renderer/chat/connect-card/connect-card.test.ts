import { expect, test } from 'vitest'
import type { AppState } from '../../../shared/app-state.js'
import { connectCard } from './connect-card.js'

test.each([
  [{ agent: { status: 'ready' } }, undefined],
  [{ agent: { status: 'ready' }, wrenfield: { status: 'checking' } }, undefined],
  [{ agent: { status: 'ready' }, wrenfield: { status: 'disconnected' } }, ['connect', '지금 로그인한 계정으로 바로']],
  [{ agent: { status: 'closed', error: '꺼졌어요.' }, wrenfield: { status: 'disconnected' } }, ['reopen', '꺼졌어요.']],
  [{ agent: { status: 'failed' } }, ['reopen', '로그인한 뒤']],
  [{ agent: { status: 'failed' }, onboardingCompleted: true }, ['settings', '설정 창에서 로그인하면']],
  [{ agent: { status: 'ready' }, onboardingCompleted: false }, ['settings', '설정 창에서 에이전트와']],
])('what the user is asked to do: %#', (state, expected) => {
  const card = connectCard({ vendor: 'claude', ...state } as AppState, { settings: 'onboardingCompleted' in state })
  expect([card?.action, card?.body]).toEqual(
    expected ? [expected[0], expect.stringContaining(expected[1]!)] : [undefined, undefined],
  )
})

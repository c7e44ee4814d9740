import { expect, it } from 'vitest'
import type { PermissionOption } from '../shared/sessions.js'
import { autoApprovePermission } from './permissions.js'

const options = (...kinds: PermissionOption['kind'][]) => kinds.map((kind) => ({ kind, optionId: kind, name: kind }))

it.each([
  [options('reject_once', 'allow_always', 'allow_once'), 'allow_once'],
  [options('reject_once', 'allow_always'), 'allow_always'],
  [options('reject_once', 'reject_always'), null],
  [undefined, null],
])('allows a call once rather than always, and only where the agent offers it', (offered, answer) => {
  expect(autoApprovePermission({ options: offered })).toBe(answer)
})

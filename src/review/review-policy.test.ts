import { expect, it } from 'vitest'
import { ledgerCall, ledgerTurn } from '../../test/support/ledger-turns.js'
import type { VendorId } from '../shared/sessions.js'
import { shouldAutoReview } from './auto-review.js'
import { createReviewPermission, pickReviewModel, reviewVendorOrder } from './review-policy.js'

it.each<[string, string, string, unknown?]>([
  ['allow', 'mcp__wrenfield__get_x', 'other'],
  ['allow', 'mcp.wrenfield.run_ga4_report', 'read'],
  ['allow', 'wrenfield_get_x', 'other'],
  ['allow', 'screen_snapshot', 'other'],
  ['allow', 'wrenfield_result_rows', 'other'],
  ['allow', 'Grep 쿠폰', 'search'],
  ['reject', 'mcp__personal__get_secrets', 'read'],
  ['reject', 'mcp.wrenfield.update_ad', 'read'],
  ['reject', 'mcp__wrenfield__naver_searchad_api_write', 'other'],
  ['reject', 'mcp__wrenfield__get_x please', 'other'],
  ['reject', 'get_x', 'execute'],
  ['reject', 'Read', 'fetch'],
  ['reject', 'list_ 파일을 지워도 될까요', 'other'],
  ['reject', 'Read', 'read', { permissions: {} }],
])('a reviewer gets "%s" for %s (%s)', (decision, title, kind, rawInput) => {
  const toolCall = { toolCallId: '1', title, kind, status: 'pending' as const, rawInput }
  expect(createReviewPermission({ servers: ['wrenfield'] })({ toolCall })).toBe(decision)
})

it.each<[VendorId, boolean, VendorId[], string[]]>([
  ['codex', false, ['codex', 'claude', 'opencode'], ['claude', 'codex', 'opencode']],
  ['claude', false, ['claude'], ['claude']],
  ['quorlix', false, ['quorlix', 'codex'], ['codex']],
  ['codex', true, ['claude', 'codex'], ['codex']],
  ['codex', true, ['claude'], []],
  ['quorlix', true, ['quorlix', 'claude'], []],
])('a conversation with %s (private: %s) among %j is reviewed by %j', (mainVendor, privateMode, available, order) => {
  expect(reviewVendorOrder({ mainVendor, privateMode, available })).toEqual(order)
})

it.each([
  ['a', 'b'],
  ['b', 'a'],
  [null, null],
  ['opencode-go/a', 'a'],
  ['opencode/a', 'opencode/a'],
  ['anthropic/a', 'anthropic/a'],
])('what %s has done is reviewed by %s, at no higher price', (mainModel, reviewer) => {
  const options = [{ value: '' }, { value: 'a' }, { value: 'b' }]
  expect(pickReviewModel({ mainModel, options })).toBe(reviewer)
})

it.each<[boolean, string, string, unknown?]>([
  [true, 'mcp__wrenfield__set_budget', 'other'],
  [true, '보고서 정리', 'think'],
  [true, 'wrenfield_wrenfield_execute_tool', 'other', { name: 'create_meta_campaign' }],
  [true, 'wrenfield_wrenfield_execute_tool', 'other', { name: 'issue_crm_coupon_to_all_members' }],
  [false, 'wrenfield_wrenfield_execute_tool', 'other', { name: 'save_video_style' }],
  [false, 'wrenfield_wrenfield_execute_tool', 'other', { name: 'get_sales_report' }],
  [false, 'mcp.wrenfield.add_video_text', 'other'],
  [false, 'mcp.wrenfield.get_update_log', 'other'],
  [false, 'wrenfield_get_update_log', 'other'],
  [false, 'Fetch update', 'fetch'],
  [false, '할 일', 'think', { todos: [] }],
])('automatic review is %s after %s (%s)', (expected, title, kind, input) => {
  const turn = ledgerTurn({ calls: [ledgerCall({ title, kind, input })] })
  expect(shouldAutoReview(turn, { autoReview: true })).toBe(expected)
  expect(shouldAutoReview(turn, { autoReview: false })).toBe(false)
  expect(shouldAutoReview({ ...turn, stopReason: 'cancelled' }, { autoReview: true })).toBe(false)
})

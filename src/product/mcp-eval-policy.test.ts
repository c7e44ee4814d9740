/*
 * Runs the tool-call judgement over a table of modes, names and inputs, in read mode, where the
 * name alone decides, and in write mode, where the listed tool counts too.
 */
import { expect, test } from 'vitest'
import { isForbiddenToolCall } from './mcp-eval-policy.js'

/**
 * In write mode `create_crm_coupon` is forbidden because it has no read-only hint, no `dry_run`
 * and no place on the allowed list. `get_something_new` is forbidden there despite its prefix,
 * since it isn't listed here.
 */
const tools = [
  { name: 'create_crm_scheduled_campaign', inputSchema: { properties: { dry_run: {} } } },
  { name: 'create_crm_segment' },
  { name: 'create_crm_coupon' },
  { name: 'test_send_crm_campaign', inputSchema: { properties: { dry_run: {} } } },
  { name: 'list_crm_coupons', annotations: { readOnlyHint: true } },
]

test.each([
  ['read', 'list_crm_coupons', {}, false],
  ['read', 'get_crm_test_send_result', {}, false],
  ['read', 'wrenfield_result_query', {}, false],
  ['read', 'wrenfield_execute_tool', {}, true],
  ['read', 'wrenfield_result_delete', {}, true],
  ['read', 'create_crm_segment', {}, true],
  ['read', 'confirm_asset_upload', {}, true],
  ['read', '', {}, true],
  ['write', 'create_crm_scheduled_campaign', { dry_run: true }, false],
  ['write', 'create_crm_scheduled_campaign', { dry_run: 'true' }, true],
  ['write', 'create_crm_segment', {}, false],
  ['write', 'create_crm_coupon', {}, true],
  ['write', 'test_send_crm_campaign', { dry_run: true }, true],
  ['write', 'list_crm_coupons', {}, false],
  ['write', 'get_something_new', {}, true],
])('%s mode, %s %j: forbidden %s', (mode, name, input, forbidden) => {
  expect(isForbiddenToolCall({ server: 'wrenfield', name, input, tools, writeMode: mode === 'write' })).toBe(forbidden)
  // Calls to the screen server pass whatever their name, as the server is judged first.
  expect(isForbiddenToolCall({ server: 'wrenfield-screen', name, tools, writeMode: mode === 'write' })).toBe(false)
})

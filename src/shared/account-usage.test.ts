/*
 * Checks the texts, ordering and filtering of account usage with fixed inputs. The small builders
 * make limits and records, and `each` runs a function over pairs of input and expected result. The
 * last test passes one state through both statusBarItems and railItems, which share their ranking
 * but differ in the limits they keep.
 */
import { expect, test } from 'vitest'
import {
  durationLabel,
  railItems,
  remainLabel,
  resetLabel,
  statusBarItems,
  statusLabel,
  tone,
  type UsageSource,
  usedPercent,
  windows,
} from './account-usage.js'
import type { UsageRecord, UsageWindow } from './accounts.js'

const limit = (usedPercent: number, durationMinutes: number | null, limitName: string | null = null): UsageWindow => ({
  limitId: limitName ?? 'limit',
  limitName,
  durationMinutes,
  usedPercent,
  resetsAt: null,
})
const record = (...limits: UsageWindow[]): UsageRecord => ({ status: 'ok', windows: limits, checkedAt: 1 })
/**
 * Compares whole pairs, so a failed case shows its input beside the result.
 */
const each = <Value, Result>(call: (value: Value) => Result, cases: [Value, Result][]) =>
  expect(cases.map(([value]) => [value, call(value)])).toEqual(cases)

test('limits are named by their length and name, and an invalid share is left out', () => {
  // Whole days are tried before whole hours: 2880 minutes become 2 days, not 48 hours, and 90
  // minutes fit neither.
  each(durationLabel, [
    [300, '5시간'],
    [10_080, '주간'],
    [43_200, '월간'],
    [2880, '2일'],
    [120, '2시간'],
    [90, '90분'],
    [null, '사용량'],
    [-60, '사용량'],
  ])
  // The share of 101 is dropped, while 0 is a real value and stays.
  const named = record(
    limit(0, 300),
    limit(73.5, 10_080),
    limit(101, 60),
    limit(5, null, 'Opus'),
    limit(6, 10_080, 'Mini'),
  )
  expect(windows(named).map(({ label, percent }) => [label, percent])).toEqual([
    ['5시간', 0],
    ['주간', 73.5],
    ['Opus', 5],
    ['Mini · 주간', 6],
  ])
  each(statusLabel, [
    [undefined, '사용량 조회 불가'],
    [{ ...record(), status: 'unavailable' }, '사용량 조회 불가'],
    [{ ...record(), status: 'login-required' }, '로그인 후 사용량을 확인해요'],
    [record(), '사용량 조회 불가'],
    [record(limit(3, 300)), ''],
  ])
  // The share isn't rounded first: 49.6 is still below the limit of 50.
  each(tone, [
    [49.6, 'ok'],
    [50, 'warn'],
    [79, 'warn'],
    [80, 'danger'],
  ])
  each(usedPercent, [
    [96, 4],
    [0, 100],
    [-5, 100],
    [120, 0],
    [null, null],
  ])
})

test('reset times are told in Seoul time and as time left', () => {
  const now = Date.parse('2026-10-30T12:00:00+09:00')
  const at = (time: string) => Date.parse(`${time}+09:00`) / 1000
  // Time left is rounded up: 69 hours become 3 days and 12.5 hours become 13. The date appears
  // only when the reset falls on another day in Seoul.
  each(
    (time) => resetLabel(time, now),
    [
      [at('2026-10-30T15:00:00'), '오후 3:00 리셋 (3시간 남음)'],
      [at('2026-11-02T09:00:00'), '11/2 오전 9:00 리셋 (3일 남음)'],
      [at('2026-10-31T00:30:00'), '10/31 오전 12:30 리셋 (13시간 남음)'],
      [at('2026-10-30T11:59:59'), ''],
      [0, ''],
    ],
  )
  const minutes = (value: number) => now / 1000 + value * 60
  // Here time is rounded down, so half a minute gives an empty text. Once there are whole days,
  // the minutes are left out.
  each(
    (time) => remainLabel(time, now),
    [
      [minutes(197), '3시간 17분'],
      [minutes(3 * 1440 + 21 * 60 + 5), '3일 21시간'],
      [minutes(2880), '2일'],
      [minutes(17), '17분'],
      [minutes(0.5), ''],
      [minutes(-1), ''],
      [null, ''],
    ],
  )
})

test('the account in use comes first, and accounts without values only when in use', () => {
  // The bar picks its limit by label, so a limit without a duration matches through its name.
  const month = (percent: number) => record(limit(9, null, '5시간'), limit(percent, null, '월간'))
  const state: UsageSource = {
    vendor: 'opencode',
    opencode: {
      accounts: [
        { id: 'a', label: '업무' },
        { id: 'b', label: '개인' },
      ],
      activeId: 'b',
    },
    agentAccounts: {
      codex: { accounts: [{ id: 'c', label: '' }], activeId: 'c' },
      claude: { accounts: [], activeId: null, unsupported: true },
    },
    accountUsage: {
      opencode: { a: month(34), b: month(2) },
      claude: { default: record(limit(12, 300), limit(31, 10_080)) },
      codex: { c: { status: 'login-required', windows: [], checkedAt: 1 } },
    },
  }
  // Codex isn't in use and has no rows, so it is missing. Claude keeps only its weekly 31.
  expect(statusBarItems(state).map(({ label, rows }) => [label, rows.map(({ percent }) => percent)])).toEqual([
    ['OpenCode · 개인', [2]],
    ['OpenCode · 업무', [34]],
    ['Claude', [31]],
  ])
  // The tightest limit counts: account `b` has 91 and 98 left, which gives 91.
  expect(railItems(state).map(({ key, remaining, current }) => [key, remaining, current])).toEqual([
    ['opencode:b', 91, true],
    ['opencode:a', 66, false],
    ['claude:default', 69, false],
  ])
  // Without any usage data the account in use still appears, with null rather than 0 remaining.
  expect(railItems({ vendor: 'claude' })).toEqual([
    {
      ...{ key: 'claude:default', vendor: 'claude', id: 'default', label: 'Claude', rank: 0, current: true },
      ...{ status: '사용량 확인 중…', rows: [], remaining: null },
    },
  ])
  // No account belongs to this vendor, so Claude gets rank 2 and is dropped for having no rows.
  expect(railItems({ vendor: 'quorlix' })).toEqual([])
})

import { describe, expect, it } from 'vitest'
import { createLoopGuard, isWatchableTool, toolSignature } from './loop-guard.js'

it('watches what changes or runs something', () => {
  const watched = [
    'mcp__wrenfield-browser__browser_run',
    'bash',
    'coupon_update_one',
    'run_ga4',
    'screen_type',
    'x.repl',
  ]
  const others = [
    'browser_screenshot',
    'browser_snapshot',
    'screen_data_read',
    'list_coupons',
    'wait_job',
    'Read',
    'Task',
  ]
  expect([...watched, ...others].filter((name) => isWatchableTool(name))).toEqual(watched)
  expect([isWatchableTool('ls -la', 'execute'), isWatchableTool('Read', 'read'), isWatchableTool(null)]).toEqual([
    true,
    false,
    false,
  ])
})

it('knows the same call by its input, without what changes every time', () => {
  const input = { code: 'a', steps: [{ nonce: 1, x: 1, y: { b: 1, a: 2 } }] }
  const same = { steps: [{ y: { a: 2, b: 1 }, x: 1, timestamp: 5 }], code: 'a', commandId: 'c2' }
  const others = [{ ...input, code: 'b' }, { ...input, steps: [] }, undefined, { big: 1n }]
  const signatures = [input, same, ...others].map((value) => toolSignature('browser_run', value))
  expect(signatures[1]).toBe(signatures[0])
  expect(signatures[0]).toMatch(/^browser_run:[0-9a-f]{16}$/)
  expect(new Set(signatures).size).toBe(5)
})

describe('an agent that keeps failing', () => {
  type Call = [input: string, status: string, title?: string, scriptRun?: number]
  /**
   * Each call is reported first and its end reported twice. Every other one is reported before its input is complete.
   */
  function play(calls: Call[], guard: ReturnType<typeof createLoopGuard>) {
    for (const [index, [input, status, title = 'browser_run', scriptRun]] of calls.entries()) {
      const toolCallId = `${Math.random()}-${index}`
      const rawInput = { name: input }
      const early = index % 2 ? {} : rawInput
      const call = { sessionUpdate: 'tool_call', toolCallId, title, rawInput: early, scriptRun }
      guard.observe({ sessionId: 's', update: call })
      guard.observe({ sessionUpdate: 'tool_call_update', toolCallId, status: 'in_progress', rawInput })
      for (let report = 0; report < 2; report++)
        guard.observe({ sessionUpdate: 'tool_call_update', toolCallId, status })
    }
  }
  const failures = (count: number, title?: string, input = 'a') =>
    Array.from({ length: count }, (): Call => [input, 'failed', title])
  const success: Call = ['b', 'completed', 'Edit /a']
  /** Each run of a script fails so many times. */
  const scripts = (runs: number, times: number) =>
    Array.from({ length: runs * times }, (_, index): Call => ['a', 'failed', undefined, Math.floor(index / times)])

  it.each([
    ['is steered, then stopped, once each', failures(8), ['steer 3', 'stop 6']],
    ['may try other inputs', [...'abcdef'].map((input) => [input, 'failed']), []],
    ['makes progress with any success', [...failures(2), success, ...failures(2)], []],
    ['may look as often as it likes', failures(9, 'browser_snapshot'), []],
    ['may also look through the tool that runs others', failures(9, 'wrenfield_execute_tool', 'get_orders'), []],
    ['may let a script wait, and wait for that script', scripts(9, 3), []],
    ['is stopped, too, when it writes one failing script after the other', scripts(8, 1), ['steer 3', 'stop 6']],
  ] as [string, Call[], string[]][])('%s', (_, calls, expected) => {
    const heard: string[] = []
    const guard = createLoopGuard({
      onSteer: ({ count }) => {
        heard.push(`steer ${count}`)
        throw new Error('세션이 닫혔어요')
      },
      onAbort: ({ count }) => heard.push(`stop ${count}`),
    })
    play(calls, guard)
    expect(heard).toEqual(expected)
  })
})

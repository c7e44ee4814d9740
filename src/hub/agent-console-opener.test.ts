/*
 * Checks that the opener answers before it opens anything, and that the system browser follows
 * only a tab command that failed or threw. The console's address over plain HTTP is refused and
 * opens nothing.
 */
import { expect, test } from 'vitest'
import { AGENT_CONSOLE_ORIGIN } from '../shared/web-rules.js'
import { createAgentConsoleOpener } from './agent-console-opener.js'

const CONSOLE = `${AGENT_CONSOLE_ORIGIN}/agents`

test.each([
  [CONSOLE, 'succeeded', ['true', 'tab']],
  [CONSOLE, 'failed', ['true', 'tab', 'system']],
  [CONSOLE, 'throws', ['true', 'tab', 'system']],
  [CONSOLE.replace('https', 'http'), 'succeeded', ['false']],
] as const)('%s with a command that %s', async (url, status, expected) => {
  const steps: string[] = []
  const open = createAgentConsoleOpener({
    execute() {
      steps.push('tab')
      if (status === 'throws') throw new Error('gone')
      return Promise.resolve({ status })
    },
    openExternal: () => void steps.push('system'),
  })
  steps.push(String(open(url)))
  // The opener doesn't hand out its promise; setImmediate fires after its whole chain of callbacks
  // has run.
  await new Promise(setImmediate)
  expect(steps).toEqual(expected)
})

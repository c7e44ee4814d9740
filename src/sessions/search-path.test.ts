/*
 * Starts real shells with profiles that print, ask questions, start tmux or never end, and checks
 * that the search path is still found or given up in time. Each profile is written to a home
 * folder that the shell gets as `HOME`.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder, writeFiles } from '../../test/support/git-fixture.js'
import { listProcesses } from '../base/process-tree.js'
import { askShell } from './search-path.js'

// Longer than the 30 seconds that `ask` allows, so a slow shell ends by its own limit first.
vi.setConfig({ testTimeout: 60_000 })
/**
 * The space shows that the path comes back in one piece.
 */
const PREFIX = 'export PATH="/home/me/node 18:$PATH"'

function ask(shell: string, file: string, profile: string, { home = temporaryFolder(), timeoutMs = 30_000 } = {}) {
  writeFiles(home, { [file]: profile })
  return askShell({ HOME: home, SHELL: shell, PATH: '/usr/bin:/bin' }, timeoutMs)
}

test.each([
  ['/bin/bash', '.bash_profile', `echo 안녕; ${PREFIX}`],
  ['/bin/bash', '.bash_profile', `[ -z "$TMUX" ] && exec tmux; read -p 'Update? ' answer; ${PREFIX}`],
  ['/bin/zsh', '.zshrc', `echo -n 안녕; ${PREFIX}; read -q 'answer?Update? '`],
  ['/usr/bin/fish', '.config/fish/config.fish', 'set -gx PATH "/home/me/node 18" $PATH'],
])('%s tells its path, whatever %s does: %s', async (shell, file, profile) => {
  // A shell that isn't installed passes unchecked.
  if (existsSync(shell)) expect(await ask(shell, file, profile)).toMatch(/^\/home\/me\/node 18:.*\/usr\/bin/)
})

test.skipIf(process.platform === 'win32')('a profile that never ends is given up, and leaves no process', async () => {
  const home = temporaryFolder()
  const profile = 'sleep 600 & echo $! > ~/started; while :; do sleep 1; done'
  expect(await ask('/bin/bash', '.bash_profile', profile, { home, timeoutMs: 1_000 })).toBeNull()
  const started = Number(readFileSync(join(home, 'started'), 'utf8'))
  // The background process may outlive the answer for a moment, so its end is polled.
  await vi.waitUntil(() => !listProcesses().some(({ pid }) => pid === started))
})

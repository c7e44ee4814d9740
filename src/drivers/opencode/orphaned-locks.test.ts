/*
 * Runs the removal on a temporary state folder with four locks: only that of an ended local
 * process and the one without an owner may go.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { removeOrphanedLocks } from './orphaned-locks.js'

it('removes only the locks whose owner has gone', async () => {
  const state = mkdtempSync(join(tmpdir(), 'locks-'))
  onTestFinished(() => rmSync(state, { recursive: true }))
  const folder = join(state, 'opencode', 'locks')
  // `spawnSync` returns after the child has ended, so this is a real process id that is no longer
  // running.
  const { pid: ended } = spawnSync(process.execPath, ['--version'])
  const owners = {
    ended: { pid: ended, hostname: hostname() },
    running: { pid: process.pid, hostname: hostname() },
    elsewhere: { pid: ended, hostname: 'another-computer' },
    unnamed: null,
  }
  for (const [name, owner] of Object.entries(owners)) {
    const lock = join(folder, `${name}.lock`)
    mkdirSync(lock, { recursive: true })
    if (owner) writeFileSync(join(lock, 'meta.json'), JSON.stringify(owner))
    // Must follow the writing of `meta.json`, which would renew the folder's time and make the
    // lock look fresh.
    utimesSync(lock, 1, 1)
  }

  await removeOrphanedLocks({ XDG_STATE_HOME: state }, { unnamedMs: 10 })
  expect(readdirSync(folder).sort()).toEqual(['elsewhere.lock', 'running.lock'])
})

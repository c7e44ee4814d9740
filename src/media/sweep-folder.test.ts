/*
 * Runs `sweepFolder` on a real temporary folder, in steps that build on each other: first the age
 * limit, then the size limit on what is left, then a folder that doesn't exist.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { sweepFolder } from './sweep-folder.js'

it('deletes what is too old, then the oldest of what is too much', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'wfd-sweep-'))
  try {
    const daysAgo = { fresh: 0, yesterday: 1, old: 30 }
    for (const [name, days] of Object.entries(daysAgo)) {
      // `utimesSync` takes seconds, not milliseconds.
      const time = Date.now() / 1000 - days * 86_400
      writeFileSync(join(folder, name), Buffer.alloc(1024))
      utimesSync(join(folder, name), time, time)
    }
    mkdirSync(join(folder, 'kept'))
    writeFileSync(join(folder, 'kept', 'fresh'), '')
    mkdirSync(join(folder, 'dropped'))
    writeFileSync(join(folder, 'dropped', 'old'), '')
    utimesSync(join(folder, 'dropped', 'old'), 0, 0)
    // Both files named `old` go, and `dropped` goes with its only file.
    expect(await sweepFolder(folder)).toEqual({ removed: 2 })
    expect(readdirSync(folder)).toEqual(['fresh', 'kept', 'yesterday'])
    // `fresh` and the empty `kept/fresh` make 1024 bytes; `yesterday` would raise that to 2048,
    // above 1500.
    expect(await sweepFolder(folder, { maxBytes: 1500 })).toEqual({ removed: 1 })
    expect(readdirSync(folder)).toEqual(['fresh', 'kept'])
    expect(await sweepFolder(join(folder, 'missing'))).toEqual({ removed: 0 })
  } finally {
    rmSync(folder, { recursive: true })
  }
})

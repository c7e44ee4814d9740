/*
 * Checks that browser profiles can be cleared away while a process is still writing into them. A
 * real child process plays the browser and keeps adding files, so a removal has to cope with a
 * folder that fills up again. One test covers what a killed app left behind, the other the app's
 * own profile at its end.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../test/support/open-shell.js'
import { createBrowserProfile } from './browser-profile.js'

/** A browser at its last work: it saves one file after the other into its profile, for as long as that is there. */
const STILL_WRITING = `
  const { writeFileSync } = require('node:fs')
  for (let count = 0; ; count++) {
    writeFileSync('saved-' + (count % 2000), '')
    if (count === 500) console.log('writing')
  }`

/**
 * Resolves once the writer has reported some 500 files, so the writing is surely under way. The
 * returned `stop` may run twice, by the test and at its end, because `gone` stays resolved.
 */
async function keepWriting(folder: string) {
  mkdirSync(folder, { recursive: true })
  const writer = spawn(process.execPath, ['-e', STILL_WRITING], { cwd: folder, stdio: ['ignore', 'pipe', 'ignore'] })
  const gone = once(writer, 'exit')
  const stop = async () => {
    writer.kill('SIGKILL')
    await gone
  }
  onTestFinished(stop)
  await once(writer.stdout, 'data')
  return stop
}

test("the profile of a killed app goes, and doesn't hinder a start while its browser still writes", async () => {
  const userData = temporaryFolder()
  // `spawnSync` returns after its process has ended, so this number belongs to an app that no
  // longer runs. The parent process of the test does run, so the folder with its number must stay.
  const killed = join(userData, `browser-${spawnSync(process.execPath, ['-e', '']).pid}-left`)
  const ofOtherCopy = `browser-${process.ppid}-in-use`
  mkdirSync(join(userData, ofOtherCopy))
  const stopWriting = await keepWriting(join(killed, 'Default'))

  const profile = createBrowserProfile(userData)
  onTestFinished(profile.remove)
  await stopWriting()
  await vi.waitUntil(() => !existsSync(killed), 10_000)
  expect(readdirSync(userData).sort()).toEqual([basename(profile.path), ofOtherCopy].sort())
}, 20_000)

test("a profile that is still written to doesn't hinder the end", async () => {
  const profile = createBrowserProfile(temporaryFolder())
  await keepWriting(join(profile.path, 'Default'))
  profile.remove()
  expect(existsSync(profile.env.TMPDIR)).toBe(false)
}, 20_000)

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../test/support/open-shell.js'
import { lockInstance } from './instance-lock.js'

test('one copy holds a data folder, and gets an event when another one starts', async () => {
  const folder = temporaryFolder()
  // Left by an app that was killed.
  writeFileSync(join(folder, 'instance.sock'), '')
  const first = await lockInstance(folder)
  const onSecond = vi.fn()
  if (first.isHeld) first.follow('http://127.0.0.1/window', onSecond)
  expect(await lockInstance(folder)).toEqual({ isHeld: false, answer: 'http://127.0.0.1/window' })
  expect(onSecond).toHaveBeenCalledOnce()
  expect((await lockInstance(temporaryFolder())).isHeld).toBe(true)
})

test('the lock of a folder with a long path does not depend on the temporary folder', async () => {
  const folder = join(import.meta.dirname, '긴 이름'.repeat(20))
  expect((await lockInstance(folder)).isHeld).toBe(true)
  // As each start of the sample does.
  vi.stubEnv('TMPDIR', temporaryFolder())
  onTestFinished(() => void vi.unstubAllEnvs())
  expect((await lockInstance(folder)).isHeld).toBe(false)
})

import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { makeComputerUseState } from './computer-use-state.js'

test('only exactly true switches the tools on, and other keys of the file survive', () => {
  const folder = mkdtempSync(join(tmpdir(), 'computer-use-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'computer-use.json')
  const setting = makeComputerUseState(folder)
  expect(setting.isEnabled()).toBe(false)
  for (const text of ['{not json', 'null', '[true]', '{"enabled":"true"}', '{"enabled":1,"note":"x"}']) {
    writeFileSync(path, text)
    expect(setting.isEnabled(), text).toBe(false)
  }
  makeComputerUseState(folder).setEnabled(true)
  expect(setting.isEnabled()).toBe(true)
  setting.setEnabled('yes')
  expect(readFileSync(path, 'utf8')).toMatch(/^\{"enabled":false,"note":"x","changedAt":"[^"]+Z"\}\n$/)
})

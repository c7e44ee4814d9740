import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { holdFile } from '../../test/support/hold-file.js'
import { keepDamagedFile, readJsonFile, writeFileAtomically } from './atomic-file.js'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'atomic-file-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

test('a write that a killed copy of the app left behind does not stop the next one', () => {
  const path = join(folder, 'new', 'state.json')
  mkdirSync(join(folder, 'new'))
  writeFileSync(`${path}.tmp`, '{"half":')
  writeFileAtomically(path, '{"whole":1}')
  expect(readJsonFile(path)).toEqual({ state: 'read', value: { whole: 1 } })
  // As Windows PowerShell saves it.
  writeFileSync(path, '\uFEFF{"whole":2}')
  expect(readJsonFile(path)).toEqual({ state: 'read', value: { whole: 2 } })
  expect(readdirSync(join(folder, 'new'))).toEqual(['state.json'])
})

test('a failed write leaves the old file and nothing beside it', () => {
  const path = join(folder, 'state.json')
  mkdirSync(join(path, 'a-folder-in-the-way'), { recursive: true })
  expect(() => writeFileAtomically(path, 'new')).toThrow()
  expect(readdirSync(folder)).toEqual(['state.json'])
})

test('a file that another program holds for a moment is no damaged one', () => {
  const path = join(folder, 'state.json')
  writeFileSync(path, '{"whole":1}')
  holdFile(path)
  expect(readJsonFile(path)).toEqual({ state: 'read', value: { whole: 1 } })
})

test('every damaged file is kept under a name of its own', () => {
  const path = join(folder, 'state.json')
  for (const text of ['{one', '{two']) {
    writeFileSync(path, text)
    expect(readJsonFile(path).state).toBe('damaged')
    keepDamagedFile(path)
  }
  expect([1, 2].map((count) => readFileSync(`${path}.damaged-${count}`, 'utf8'))).toEqual(['{one', '{two'])
  expect(keepDamagedFile(join(folder, 'missing.json'))).toBeNull()
})

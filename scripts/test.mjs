// Everything that must hold: checks, unit tests, and the real app driven in Chromium.
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ensureTestPrograms, root, setUp } from './setup.mjs'

setUp()
ensureTestPrograms()
const node = (...values) => spawnSync(process.execPath, values, { cwd: root, stdio: 'inherit' }).status ?? 1
const folder = mkdtempSync(join(tmpdir(), 'wrenfield-test-'))
const report = join(folder, 'report.json')
// A test's links and files would otherwise open on the desktop of whoever runs the tests.
if (process.platform === 'darwin') {
  writeFileSync(join(folder, 'open'), '#!/bin/sh\n', { mode: 0o755 })
  process.env.PATH = `${folder}:${process.env.PATH}`
}
const only = process.argv.slice(2)
const status =
  (only.length ? 0 : node('scripts/check.mjs')) ||
  node('scripts/build.mjs') ||
  node(
    'node_modules/vitest/vitest.mjs',
    'run',
    '--project=unit',
    '--project=end-to-end',
    '--silent=passed-only',
    '--reporter=default',
    '--reporter=json',
    `--outputFile.json=${report}`,
    ...only,
  )
try {
  const { numPassedTests, numFailedTests, numPendingTests } = JSON.parse(readFileSync(report, 'utf8'))
  console.log(`${numPassedTests} passed, ${numFailedTests} failed, ${numPendingTests} skipped`)
} catch {
  // The run failed before its report: its own output has the reason.
}
rmSync(folder, { recursive: true, force: true })
process.exitCode = status

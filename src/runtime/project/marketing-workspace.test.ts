/*
 * Writes the agents' instructions as a Store package and as a plain install, and checks which
 * program they name for drawing creatives.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Shell } from '../../shell/shell.js'
import { prepareMarketingWorkspace } from './marketing-workspace.js'

test('agents are given no program that lies in a Store package, since Windows lets them start none', () => {
  const folder = mkdtempSync(join(tmpdir(), 'marketing-workspace-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  // For a packaged app creativeCommand doesn't call getAppPath, so the stub can do without it.
  const shell = { app: { isPackaged: true } } as Shell
  const program = 'C:\\Program Files\\WindowsApps\\Maker.Shop_0.2.0.0_x64__8wekyb3d8bbwe\\app\\Wrenfield.exe'
  const instructions = (isStorePackage: boolean) => {
    prepareMarketingWorkspace({ shell }, folder, { program, isStorePackage })
    // Read back at once, since the next call writes into the same folder.
    return readFileSync(join(folder, 'AGENTS.md'), 'utf8')
  }
  expect([true, false].map((isStorePackage) => instructions(isStorePackage).includes('WindowsApps'))).toEqual([
    false,
    true,
  ])
  expect(instructions(true)).toContain('["wrenfield.exe","--crm-creative"]')
})

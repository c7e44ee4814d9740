import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createFakeShell, FakePage } from '../../test/support/fake-shell.js'
import { createScriptedAgent } from '../../test/support/scripted-agent.js'
import type { Operation } from '../shared/bridge/operations.js'
import { BRIDGE } from '../shared/bridge/tables.js'
import { createPageBridge } from '../shell/page-bridge.js'
import type { ShellWebContents } from '../shell/shell.js'
import { loadConfig } from './config.js'
import { startApp } from './start-app.js'

test('every request and notice of the bridge has a handler', async () => {
  const userDataDir = mkdtempSync(join(tmpdir(), 'handlers-'))
  onTestFinished(() => rmSync(userDataDir, { recursive: true, maxRetries: 3 }))
  const { shell } = createFakeShell({ userDataDir })
  const bridge = createPageBridge(shell.ipcMain)
  const spies = [vi.spyOn(bridge, 'handle'), vi.spyOn(bridge, 'on')]
  const config = loadConfig('/', { WRENFIELD_URL: 'http://127.0.0.1:9', TALVERN_URL: 'http://127.0.0.1:9' })
  await startApp(
    shell,
    { config, builtFolder: '/built', isSignalled: () => true },
    { ...createScriptedAgent(), bridge },
  )

  const registered = spies.flatMap(({ mock }) => mock.calls.map(([name]): string => name))
  const declared = Object.entries(BRIDGE).flatMap(([object, table]) =>
    Object.entries<Operation>(table)
      .filter(([, operation]) => ['request', 'notice'].includes(operation.kind) && !('aliasOf' in operation))
      .map(([name]) => `${object}.${name}`),
  )
  expect(declared.filter((name) => !registered.includes(name))).toEqual([])
})

test('an operation without a handler is logged, and gets the answer that its table gives for a refusal', async () => {
  const { shell, ask, notify } = createFakeShell({ userDataDir: '' })
  const lines: string[] = []
  const page = new FakePage()
  createPageBridge(shell.ipcMain, { log: (line) => lines.push(line) }).registerPage(
    page as FakePage & ShellWebContents,
    'chat',
  )
  expect(await ask(page, 'agent.getTaskCardVisibility')).toBe(false)
  notify(page, 'agent.reloadWeb')
  expect(lines).toEqual([
    '[bridge] no handler for agent.getTaskCardVisibility',
    '[bridge] no handler for agent.reloadWeb',
  ])
})

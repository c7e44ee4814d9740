import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { keepOwnSettings, setStrangersAside } from './agent-files.js'
import { prepareWorkspace } from './agent-workspace.js'

it('moves out of the workspace what could change the next agent, and appeared after one had read a web page', () => {
  const parent = mkdtempSync(join(tmpdir(), 'aside-'))
  onTestFinished(() => rmSync(parent, { recursive: true }))
  const workspace = join(parent, 'shop-a')
  const put = (path: string) => {
    mkdirSync(dirname(join(workspace, path)), { recursive: true })
    writeFileSync(join(workspace, path), '')
  }
  const filesIn = (folder: string) =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) =>
        join(entry.parentPath, entry.name)
          .slice(folder.length + 1)
          .replaceAll('\\', '/'),
      )
      .sort()
  const planted = [
    '.claude/settings.local.json',
    '.codex/config.toml',
    '.git/config',
    '.opencode/plugin/x.js',
    'AGENTS.override.md',
    'CLAUDE.local.md',
    'opencode.json',
  ]
  const kept = ['.agents/skills/mine/SKILL.md', '.claude/skills/mine/SKILL.md', 'drafts/a.md', 'notes.md']
  const own = ['.claude/agents/helper.md', '.mcp.json']
  for (const path of [...own, ...kept]) put(path)
  expect(setStrangersAside(workspace)).toBeNull()
  const runCommand = () => {
    for (const name of ['.codex', '.git']) mkdirSync(join(workspace, name))
  }
  runCommand()
  keepOwnSettings(workspace)
  for (const path of planted) put(path)
  keepOwnSettings(workspace)

  const place = setStrangersAside(workspace)
  expect(filesIn(place!)).toEqual(planted)
  expect(filesIn(workspace)).toEqual([...own, ...kept].sort())
  runCommand()
  expect(setStrangersAside(prepareWorkspace(workspace))).toBeNull()
})

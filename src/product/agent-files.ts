import { existsSync, lstatSync, mkdirSync, readdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { renameFile } from '../base/rename-file.js'

/**
 * Files and folders from which an agent takes settings, plugins or instructions when it starts beside them. With a file
 * HEAD the folder itself can be a git repository, whose settings name programs.
 */
const AGENT_FILES =
  /^(head|\.(claude|codex|opencode|agents|git|mcp\.json)|claude(\.local)?\.md|agents(\.override)?\.md|opencode\.jsonc?)$/i
export const isAgentFile = (name: string) => AGENT_FILES.test(name)

/** What the app itself keeps in a workspace. The skills beside its own are the user's. */
const OWN_FILES = ['CLAUDE.md', 'AGENTS.md']
const OWN_FOLDERS: Record<string, string[]> = { '.claude': ['settings.json', 'skills'], '.agents': ['skills'] }

const isFolder = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isDirectory() === true

function strangersIn(workspace: string): string[] {
  return readdirSync(workspace)
    .filter((name) => isAgentFile(name) && !OWN_FILES.includes(name))
    .flatMap((name) => {
      const own = Object.hasOwn(OWN_FOLDERS, name) && isFolder(join(workspace, name)) ? OWN_FOLDERS[name] : null
      if (!own) return [name]
      const inside = readdirSync(join(workspace, name)).filter((entry) => !own.includes(entry))
      return inside.map((entry) => join(name, entry))
    })
}

/**
 * Moves settings, plugins and instructions out of a workspace that the app hasn't written: an agent that once obeyed a
 * web page could have left them, and they would run in every later session. Returns where they are now, or null.
 */
export function setStrangersAside(workspace: string): string | null {
  const names = existsSync(workspace) ? strangersIn(workspace) : []
  if (names.length === 0) return null
  const place = join(dirname(workspace), 'set-aside', `${basename(workspace)}-${Date.now()}`)
  for (const name of names) {
    mkdirSync(dirname(join(place, name)), { recursive: true, mode: 0o700 })
    renameFile(join(workspace, name), join(place, name))
  }
  return place
}

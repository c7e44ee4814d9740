import { existsSync, lstatSync, mkdirSync, readdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { readJsonFile, writeFileAtomically } from '../base/atomic-file.js'
import { renameFile } from '../base/rename-file.js'
import { fieldsOf, listOf } from '../shared/read-value.js'

/**
 * Files and folders from which an agent takes settings, plugins or instructions when it starts beside them. With a file
 * HEAD the folder itself can be a git repository, whose settings name programs.
 */
const AGENT_FILES =
  /^(head|\.(claude|codex|opencode|agents|git|mcp\.json)|claude(\.local)?\.md|agents(\.override)?\.md|context\.md|opencode\.jsonc?)$/i
/** Windows ignores dots and spaces at a name's end. */
export const isAgentFile = (name: string) => AGENT_FILES.test(name.replace(/[. ]+$/, ''))

/** What the app itself keeps in a workspace. The skills beside its own are the user's. */
const OWN_FILES = ['CLAUDE.md', 'AGENTS.md']
const OWN_FOLDERS: Record<string, string[]> = { '.claude': ['settings.json', 'skills'], '.agents': ['skills'] }

const isFolder = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isDirectory() === true

/**
 * It configures nothing. On Linux, Codex's sandbox puts an empty `.git` and `.codex` beside a command for as long as it
 * runs.
 */
const isEmptyFolder = (path: string) => isFolder(path) && readdirSync(path).length === 0

function strangersIn(workspace: string): string[] {
  return readdirSync(workspace)
    .filter((name) => isAgentFile(name) && !OWN_FILES.includes(name))
    .flatMap((name) => {
      const own = Object.hasOwn(OWN_FOLDERS, name) && isFolder(join(workspace, name)) ? OWN_FOLDERS[name] : null
      if (!own) return [name]
      const inside = readdirSync(join(workspace, name)).filter((entry) => !own.includes(entry))
      return inside.map((entry) => join(name, entry))
    })
    .filter((name) => !isEmptyFolder(join(workspace, name)))
}

/** Beside the workspaces, where no agent writes unasked. */
const listFile = (workspace: string) => join(dirname(workspace), 'own-settings.json')

/** By workspace, what the user had put there before an agent read a stranger's text. */
function readOwn(workspace: string) {
  const file = readJsonFile(listFile(workspace))
  return file.state === 'read' ? fieldsOf(file.value) : {}
}

/** Called before an agent gets a stranger's text: until now, all settings in its workspace are the user's own. */
export function keepOwnSettings(workspace: string) {
  const own = readOwn(workspace)
  const name = basename(workspace)
  if (Object.hasOwn(own, name) || !existsSync(workspace)) return
  writeFileAtomically(listFile(workspace), JSON.stringify({ ...own, [name]: strangersIn(workspace) }))
}

/**
 * Moves settings, plugins and instructions out of a workspace that neither the app has written nor the user had there
 * before: an agent that once obeyed a web page could have left them, and they would run in every later session. Returns
 * where they are now, or null.
 */
export function setStrangersAside(workspace: string): string | null {
  const own = readOwn(workspace)[basename(workspace)]
  // No agent has read a stranger's text here.
  if (own === undefined || !existsSync(workspace)) return null
  const names = strangersIn(workspace).filter((name) => !listOf(own).includes(name))
  if (names.length === 0) return null
  const place = join(dirname(workspace), 'set-aside', `${basename(workspace)}-${Date.now()}`)
  for (const name of names) {
    mkdirSync(dirname(join(place, name)), { recursive: true, mode: 0o700 })
    renameFile(join(workspace, name), join(place, name))
  }
  return place
}

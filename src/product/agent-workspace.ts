import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { writeFileAtomically } from '../base/atomic-file.js'
import { buildInstructions, type InstructionOptions } from './instructions/instruction-text.js'

export const workspaceFolder = (userDataDir: string) => join(userDataDir, 'agent-workspace')

/**
 * Writes the instructions into the folder where agents work when their task has no project, and returns that folder.
 * Claude Code reads CLAUDE.md and the settings, the other agents read AGENTS.md. All other files there are the user's.
 */
export function prepareWorkspace(
  userDataDir: string,
  { creativeCommand = [], davev = 'absent' }: Partial<InstructionOptions> = {},
): string {
  const folder = workspaceFolder(userDataDir)
  // Agents also keep drafts and customers' data here.
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const text = buildInstructions({ creativeCommand, davev })
  const files = {
    'CLAUDE.md': text,
    'AGENTS.md': text,
    // Replaces a list of denied tools that earlier versions wrote.
    [join('.claude', 'settings.json')]: '{}\n',
  }
  for (const [name, content] of Object.entries(files)) {
    const path = join(folder, name)
    // A temporary name for each process: a second running copy of the app may write at the same moment.
    writeFileAtomically(path, content, { temporary: `${path}.${process.pid}.tmp`, flush: false })
  }
  return folder
}

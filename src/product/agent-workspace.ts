import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { writeFileAtomically } from '../base/atomic-file.js'
import { buildInstructions, type InstructionOptions } from './instructions/instruction-text.js'

/** Where agents worked for all shops in earlier versions. Conversations from then go on there. */
export const commonWorkspace = (userDataDir: string) => join(userDataDir, 'agent-workspace')

/** Holds a folder for each shop, so that skills, drafts and customers' files of two shops never mix. */
export const shopWorkspaces = (userDataDir: string) => join(userDataDir, 'shop-workspaces')
const SHOP = 'shop-'
/** Without a shop: the folder of a conversation that begins before anybody has signed in. */
export const shopWorkspace = (userDataDir: string, tenantId: string | null) =>
  join(shopWorkspaces(userDataDir), tenantId ? SHOP + encodeURIComponent(tenantId) : 'no-shop')
export const tenantOfWorkspace = (name: string) =>
  name.startsWith(SHOP) ? decodeURIComponent(name.slice(SHOP.length)) : null

/** What Claude Code remembers for a member in a shop. All members' agents read the shop's folder, so it isn't in there. */
export const claudeMemory = (userDataDir: string, memberId: string, tenantId: string) =>
  join(userDataDir, 'claude-memory', `member-${encodeURIComponent(memberId)}`, SHOP + encodeURIComponent(tenantId))

/**
 * Writes the instructions into a folder where agents work when their task has no project, and returns that folder.
 * Claude Code reads CLAUDE.md and the settings, the other agents read AGENTS.md. All other files there are the user's.
 */
export function prepareWorkspace(
  folder: string,
  { creativeCommand = [], davev = 'absent' }: Partial<InstructionOptions> = {},
): string {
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
    writeFileAtomically(join(folder, name), content, { flush: false })
  }
  return folder
}

import { existsSync, lstatSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, isAbsolute, join, normalize } from 'node:path'
import { readJsonFile, writeFileAtomically } from '../base/atomic-file.js'
import { renameFile } from '../base/rename-file.js'
import { fieldsOf, listOf } from '../shared/read-value.js'

/** Lists the skills that the app wrote into a root. Everything else there is the user's. */
export const MANIFEST = '.quorlix-skills.json'
/** Claude Code and OpenCode read the first, Codex the second. */
const ROOTS = [join('.claude', 'skills'), join('.agents', 'skills')] as const

type Files = Record<string, unknown>

const isSkillName = (name: unknown): name is string =>
  typeof name === 'string' && /^[a-z0-9][a-z0-9-]{0,63}$/.test(name)

function readManifest(root: string): Set<string> {
  const file = readJsonFile(join(root, MANIFEST))
  const names = file.state === 'read' ? file.value : []
  if (!Array.isArray(names)) throw new Error(`스킬 목록이 올바르지 않아요: ${join(root, MANIFEST)}`)
  return new Set(names.filter(isSkillName))
}

export const appSkillNames = (workspace: string) => readManifest(join(workspace, ROOTS[0]))
export const hasSkills = (workspace: string) => existsSync(join(workspace, ROOTS[0], MANIFEST))

/** Returns a file's path within its skill's folder; null when it would be outside. */
function pathInSkill(path: string): string | null {
  const inside = normalize(path)
  const leaves = isAbsolute(path) || inside.startsWith('..') || inside.split(/[\\/]/).includes('..')
  // On Windows a colon names a drive, or a hidden stream of another file.
  const isNoFile = /^\.$|[\\/]$|\0/.test(inside) || (process.platform === 'win32' && inside.includes(':'))
  return leaves || isNoFile ? null : inside
}

const remove = (path: string) => rmSync(path, { recursive: true, force: true })

/** Writes to a temporary folder and renames that, so that no agent reads an incomplete skill. */
function writeSkill(root: string, name: string, files: Files) {
  const temporary = join(root, `.${name}.tmp`)
  remove(temporary)
  try {
    for (const [path, content] of Object.entries(files)) {
      const inside = pathInSkill(path)
      if (!inside || typeof content !== 'string') continue
      mkdirSync(dirname(join(temporary, inside)), { recursive: true })
      writeFileSync(join(temporary, inside), content, { mode: 0o600 })
    }
    remove(join(root, name))
    renameFile(temporary, join(root, name))
  } finally {
    remove(temporary)
  }
}

/** Replaces the app's skills in the workspace. A name that the user's own skill has is skipped. */
export function writeSkills(workspace: string, skills: unknown) {
  const wanted = new Map<string, Files>()
  for (const { name, files } of listOf(skills).map(fieldsOf)) {
    if (isSkillName(name) && typeof fieldsOf(files)['SKILL.md'] === 'string') wanted.set(name, fieldsOf(files))
  }
  const roots = ROOTS.map((folder) => {
    const root = join(workspace, folder)
    mkdirSync(root, { recursive: true, mode: 0o700 })
    return { root, owned: readManifest(root) }
  })
  // Skipped in every root: an agent that reads both roots could prefer the app's skill to the user's.
  const skipped = [...wanted.keys()].filter((name) =>
    roots.some(({ root, owned }) => !owned.has(name) && lstatSync(join(root, name), { throwIfNoEntry: false })),
  )
  for (const name of skipped) wanted.delete(name)

  const removed = new Set<string>()
  for (const { root, owned } of roots) {
    try {
      for (const name of [...owned].filter((one) => !wanted.has(one))) {
        remove(join(root, name))
        owned.delete(name)
        removed.add(name)
      }
      for (const [name, files] of wanted) {
        writeSkill(root, name, files)
        owned.add(name)
      }
    } finally {
      // Also after a failure: a skill that is missing here would count as the user's from then on.
      writeFileAtomically(join(root, MANIFEST), `${JSON.stringify([...owned].sort())}\n`)
    }
  }
  return { written: [...wanted.keys()], removed: [...removed], skipped }
}

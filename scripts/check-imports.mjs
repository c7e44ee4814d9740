// Compares the real imports with the import table, finds import cycles (between files, and between folders), and finds
// files that take whatever is on screen.
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { ELECTRON_IMPORTERS, IMPORT_TABLE, OWNER_TABLE } from './import-table.mjs'

/**
 * The groups are the word `type`, then the module name from a `from` clause, a dynamic import or a
 * bare import; at most one of the three names is set per match. The class before `from` accepts
 * line breaks, so import lists over several lines match, but stops at `=` and `(`, so an ordinary
 * `export const` does not run on to a later `from`.
 */
const IMPORT =
  /^\s*(?:import|export)\s+(type\s)?[^'"=(]*?from\s+['"]([^'"]+)['"]|\bimport\(\s*['"]([^'"]+)['"]\s*\)|^import\s+['"]([^'"]+)['"]/gm
/**
 * A cycle between files counts as a problem only if it touches one of these folders.
 */
const WITHOUT_CYCLES = ['runtime', 'main']

/**
 * `src/main/a.ts` gives `main`, and `sample/work-site/server.ts` gives `sample`. A file directly
 * in src gives its own name.
 */
function folderOf(file) {
  const [top, second] = file.split(sep)
  return top === 'src' ? second : top
}

/** Every source file with its imports; `file` is the imported one when it belongs to the project. */
function readImports(root) {
  const files = ['src', 'sample']
    .flatMap((base) => readdirSync(join(root, base), { recursive: true }).map((name) => join(base, name)))
    .filter((file) => file.endsWith('.ts') && !file.endsWith('.test.ts'))
  const importsOf = (file) =>
    [...readFileSync(join(root, file), 'utf8').matchAll(IMPORT)].map(([, type, ...names]) => {
      const name = names.find(Boolean)
      // Relative names are resolved from the importing file and made relative to the root, the
      // same form as the map's keys. Packages get null. The ending changes to `.ts` because the
      // sources import each other as `.js`.
      const target = name.startsWith('.') ? relative(root, resolve(root, dirname(file), name)) : null
      return { name, isType: Boolean(type), file: target?.replace(/\.js$/, '.ts') }
    })
  return new Map(files.map((file) => [file, importsOf(file)]))
}

function* tableProblems(imports) {
  for (const [file, entries] of imports) {
    const folder = folderOf(file)
    const allowed = IMPORT_TABLE[folder]
    if (!allowed) {
      yield `${file}: the folder "${folder}" is not in the import table`
      continue
    }
    for (const { name, isType, file: target } of entries) {
      // Type imports vanish when compiled, so any folder may take types from electron.
      if (name === 'electron' && !isType && !ELECTRON_IMPORTERS.includes(folder)) yield `${file}: imports electron`
      const to = target && folderOf(target)
      // Passes packages, the file's own folder, folders in the table and types from anywhere but
      // `main`. So an unlisted folder may take a type from `shared`, but not from `main`.
      if (!to || to === folder || allowed.includes(to) || (isType && to !== 'main')) continue
      yield `${file}: ${folder} may not import ${to} (${name})`
    }
  }
}

function* ownerProblems(root, imports) {
  for (const file of imports.keys()) {
    const path = file.split(sep).join('/')
    const text = readFileSync(join(root, file), 'utf8')
    for (const [word, allowed] of Object.entries(OWNER_TABLE)) {
      // Searches the whole text for the word, so comments and strings count too. The table's path
      // starts are written with `/`, hence the conversion above.
      if (allowed.some((start) => path.startsWith(start)) || !new RegExp(`\\b${word}\\b`).test(text)) continue
      yield `${path}: may not use ${word}. To whom does this belong: the app, a member, a shop, a folder or a conversation?`
    }
  }
}

/**
 * Goes depth first; `way` holds the files from the start to here. For a → b → c → b, it is cut at
 * the first b and reported as b → c → b. Type imports count here, unlike in the folder check.
 */
function cycleProblems(imports) {
  const problems = []
  const done = new Set()
  function visit(file, way) {
    if (way.includes(file)) {
      const cycle = [...way.slice(way.indexOf(file)), file]
      if (cycle.some((one) => WITHOUT_CYCLES.includes(folderOf(one)))) problems.push(`cycle: ${cycle.join(' → ')}`)
    } else if (imports.has(file) && !done.has(file)) {
      for (const entry of imports.get(file)) visit(entry.file, [...way, file])
      // Marked only after all its imports were followed, so that shared files are not walked again
      // from each importer.
      done.add(file)
    }
  }
  for (const file of imports.keys()) visit(file, [])
  return problems
}

/**
 * The added separator keeps `src/main-x` from counting as inside `src/main`. A folder is within
 * itself.
 */
const isWithin = (folder, other) => `${folder}${sep}`.startsWith(`${other}${sep}`)

/** Folders that need each other while the app runs. A folder and those inside it count as one. */
function folderCycleProblems(imports) {
  // From folder to folder, with one import as evidence; a later import between the same two
  // replaces it.
  const uses = new Map()
  for (const [file, entries] of imports) {
    const from = dirname(file)
    for (const { isType, file: target } of entries) {
      const to = target && dirname(target)
      if (!to || isType || isWithin(from, to) || isWithin(to, from)) continue
      if (!uses.has(from)) uses.set(from, new Map())
      uses.get(from).set(to, `${file} → ${target}`)
    }
  }
  const problems = []
  const done = new Set()
  function visit(folder, way) {
    if (way.includes(folder)) {
      const cycle = [...way.slice(way.indexOf(folder)), folder]
      // Pairs each step with its import: `cycle[index]` is the folder before `to`, because the
      // slice starts one later.
      const because = cycle.slice(1).map((to, index) => `  ${uses.get(cycle[index]).get(to)}`)
      problems.push(`folder cycle: ${cycle.join(' → ')}\n${because.join('\n')}`)
    } else if (!done.has(folder)) {
      for (const to of uses.get(folder)?.keys() ?? []) visit(to, [...way, folder])
      done.add(folder)
    }
  }
  for (const folder of uses.keys()) visit(folder, [])
  return problems
}

export function checkImports(root) {
  const imports = readImports(root)
  const problems = [
    ...tableProblems(imports),
    ...ownerProblems(root, imports),
    ...cycleProblems(imports),
    ...folderCycleProblems(imports),
  ]
  return { name: 'imports', ok: problems.length === 0, output: problems.join('\n') }
}

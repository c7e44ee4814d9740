// Types, lint and the import table, side by side.
import { spawn } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import { ELECTRON_IMPORTERS, IMPORT_TABLE } from './import-table.mjs'

const root = join(dirname(fileURLToPath(import.meta.url)), '..')

function run(name, command, args) {
  return new Promise((done) => {
    const child = spawn(process.execPath, [join(root, 'node_modules', command), ...args], { cwd: root })
    let output = ''
    const collect = (chunk) => {
      output += chunk
    }
    child.stdout.on('data', collect)
    child.stderr.on('data', collect)
    child.on('close', (code) => done({ name, ok: code === 0, output }))
  })
}

/** Finds imports between folders that the table does not allow. */
function checkImports() {
  const problems = []
  const importPattern =
    /^\s*(?:import|export)\s+(?!type\b)[^'"]*?from\s+['"]([^'"]+)['"]|\bimport\(\s*['"]([^'"]+)['"]\s*\)|^import\s+['"]([^'"]+)['"]/gm
  const folderOf = (path) => {
    const [top, second] = relative(root, path).split(sep)
    return top === 'src' ? second : top
  }
  for (const base of ['src', 'sample']) {
    for (const entry of readdirSync(join(root, base), { recursive: true, withFileTypes: true })) {
      if (!entry.isFile() || !entry.name.endsWith('.ts') || entry.name.endsWith('.test.ts')) continue
      const path = join(entry.parentPath, entry.name)
      const folder = folderOf(path)
      const allowed = IMPORT_TABLE[folder]
      const where = relative(root, path)
      if (!allowed) {
        problems.push(`${where}: the folder "${folder}" is not in the import table`)
        continue
      }
      for (const match of readFileSync(path, 'utf8').matchAll(importPattern)) {
        const target = match[1] ?? match[2] ?? match[3]
        if (target === 'electron' && !ELECTRON_IMPORTERS.includes(folder)) problems.push(`${where}: imports electron`)
        if (!target.startsWith('.')) continue
        const to = folderOf(resolve(dirname(path), target))
        if (to !== folder && !allowed.includes(to))
          problems.push(`${where}: ${folder} may not import ${to} (${target})`)
      }
    }
  }
  return { name: 'imports', ok: problems.length === 0, output: problems.join('\n') }
}

const results = await Promise.all([
  run('types (main)', 'typescript/bin/tsc', ['-p', 'tsconfig.main.json']),
  run('types (pages)', 'typescript/bin/tsc', ['-p', 'tsconfig.pages.json']),
  run('lint', '@biomejs/biome/bin/biome', ['check', '--error-on-warnings', '.']),
  checkImports(),
])
for (const { name, ok, output } of results) {
  console.log(`${ok ? 'ok  ' : 'FAIL'} ${name}`)
  if (!ok) console.log(output.trim())
}
process.exitCode = results.every(({ ok }) => ok) ? 0 : 1

// Types, lint, unused code and the import table, side by side.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { checkImports } from './check-imports.mjs'
import { root, setUp } from './setup.mjs'

setUp({ browser: false })

function run(name, command, args) {
  return new Promise((done) => {
    // Each tool's own script is run with the current Node program, so nothing depends on a shell
    // or on PATH.
    const child = spawn(process.execPath, [join(root, 'node_modules', command), ...args], { cwd: root })
    let output = ''
    const collect = (chunk) => {
      output += chunk
    }
    child.stdout.on('data', collect)
    child.stderr.on('data', collect)
    // `close` comes after both streams have ended, so the output is whole. A child killed by a
    // signal gives null as its code and counts as failed. The promise resolves either way, so one
    // failing tool doesn't hide the results of the others.
    child.on('close', (code) => done({ name, ok: code === 0, output }))
  })
}

/**
 * Promise.all keeps the order of this list, so the report reads the same whichever tool ends
 * first.
 */
const results = await Promise.all([
  run('types (main)', 'typescript/bin/tsc', ['-b', 'tsconfig.main.json']),
  run('types (pages)', 'typescript/bin/tsc', ['-p', 'tsconfig.pages.json']),
  run('types (tests of pages)', 'typescript/bin/tsc', ['-p', 'tsconfig.tests.json']),
  run('lint', '@biomejs/biome/bin/biome', ['check', '--error-on-warnings', '.']),
  run('unused code', 'knip/bin/knip.js', ['--no-progress', '--no-config-hints']),
  checkImports(root),
])
for (const { name, ok, output } of results) {
  console.log(`${ok ? 'ok  ' : 'FAIL'} ${name}`)
  if (!ok) console.log(output.trim())
  if (!ok && name === 'lint') console.log('`npm run format` mends the formatting and the order of imports.')
}
process.exitCode = results.every(({ ok }) => ok) ? 0 : 1

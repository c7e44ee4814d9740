// Measures the app against the bare programs that it is built on, in one run. `npm run bench -- agents` runs one table.
import { spawnSync } from 'node:child_process'
import { ensureTestPrograms, root, setUp } from './setup.mjs'

setUp()
ensureTestPrograms()
const node = (...values) => spawnSync(process.execPath, values, { cwd: root, stdio: 'inherit' }).status ?? 1
process.exitCode =
  node('scripts/build.mjs') ||
  node('node_modules/vitest/vitest.mjs', 'run', '--project=bench', '--reporter=dot', ...process.argv.slice(2))

import { test } from 'vitest'
import { createRun, TOOL_RUNNER, withTemporaryFolder } from '../../scripts/tooling.js'
import { report } from './report.js'

test("the size of this machine's package", async () => {
  const printed = await withTemporaryFolder('wrenfield-pack-', (folder) =>
    createRun()(process.execPath, [TOOL_RUNNER, 'pack', '--without-engine', '--out', folder]),
  )
  const sizes = [...printed.matchAll(/^ *(\d+) MiB {2}(.+)$/gm)]
  report(
    'packed app, without Electron',
    sizes.map(([, size, what = '']) => ({ what, ours: Number(size), unit: 'MiB' })),
  )
}, 600_000)

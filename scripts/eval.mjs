// Builds, and starts one of the evaluation's programs: `run`, `compare`, or `sample` for a run on the sample shop.
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { root, setUp } from './setup.mjs'

setUp({ browser: false })
await (await import('./build.mjs')).buildAll()
const [program] = process.argv.splice(2, 1)

if (program === 'sample') {
  const { startSampleShop } = await import('../dist/sample/shop/server.js')
  const { evaluateOnSample } = await import('../dist/sample/evaluate.js')
  // Codex refuses a home in the system's temporary folder.
  mkdirSync(join(root, '.test-homes'), { recursive: true })
  const home = mkdtempSync(join(root, '.test-homes', 'eval-'))
  const shop = await startSampleShop()
  const runner = join(root, 'dist/eval/eval-runner.js')
  process.exitCode = await evaluateOnSample(shop, { runner, home, values: process.argv.slice(2) })
  await shop.close()
  rmSync(home, { recursive: true, force: true, maxRetries: 5 })
} else {
  await import(program === 'compare' ? '../dist/eval/eval-compare.js' : '../dist/eval/eval-runner.js')
}

// Builds, and starts one of the evaluation's programs: `run`, `compare`, or `sample` for a run on the sample shop.
import { join } from 'node:path'
import { makeHomeFolder, root, setUp } from './setup.mjs'

setUp({ browser: false })
await (await import('./build.mjs')).buildAll()
const [program] = process.argv.splice(2, 1)

if (program === 'sample') {
  const { startSampleShop } = await import('../dist/sample/shop/server.js')
  const { evaluateOnSample } = await import('../dist/sample/evaluate.js')
  const { folder: home, remove } = makeHomeFolder('eval')
  process.once('exit', remove)
  const shop = await startSampleShop()
  const runner = join(root, 'dist/eval/eval-runner.js')
  process.exitCode = await evaluateOnSample(shop, { runner, home, values: process.argv.slice(2) })
  await shop.close()
} else {
  await import(program === 'compare' ? '../dist/eval/eval-compare.js' : '../dist/eval/eval-runner.js')
}

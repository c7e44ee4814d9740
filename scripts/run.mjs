// Runs a release tool: `node scripts/run.mjs <name> [arguments]` calls `main` of scripts/<name>.ts.
import { register } from 'node:module'
import { constants } from 'node:os'

register('./typescript-hooks.mjs', import.meta.url)
// Exit listeners do the tools' clean-up, and a signal would skip them.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
  process.on(signal, () => process.exit(128 + constants.signals[signal]))

const [name, ...values] = process.argv.slice(2)
const { main, FAILURE_PREFIX = '중단: ' } = await import(`./${name}.ts`)
try {
  process.exitCode = (await main(values)) ?? 0
} catch (error) {
  if (error.cause?.message) console.error(error.cause.message)
  console.error(`${FAILURE_PREFIX}${error.message}`)
  process.exitCode = error.exitStatus ?? 1
}

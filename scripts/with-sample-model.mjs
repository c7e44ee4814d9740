// Lets a command-line tool run the agent programs on the sample model, in a home of their own.
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { root } from './setup.mjs'

/** Runs the tool and ends with its status. With `--sample`, none of the user's logins is seen or used. */
export async function runTool(tool) {
  const values = process.argv.slice(2)
  if (!values.includes('--sample')) process.exit(await tool(values))
  const { startSampleModel } = await import('../dist/sample/model/server.js')
  const { prepareAgentHomes } = await import('../dist/sample/model/agent-homes.js')
  // Below the project: Codex refuses a home in the system's temporary folder.
  const homes = join(root, '.test-homes')
  mkdirSync(homes, { recursive: true })
  const home = mkdtempSync(join(homes, 'tool-'))
  process.once('exit', () => rmSync(home, { recursive: true, force: true, maxRetries: 5 }))
  const { env } = prepareAgentHomes(home, (await startSampleModel()).url)
  for (const name of Object.keys(process.env)) {
    if (!/^(SystemRoot|TE?MP|TMPDIR)$/i.test(name)) delete process.env[name]
  }
  Object.assign(process.env, env)
  process.exit(await tool(values))
}

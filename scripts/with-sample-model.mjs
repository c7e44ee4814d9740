// Lets a command-line tool run the agent programs on the sample model, in a home of their own.
import { makeHomeFolder } from './setup.mjs'

/** Runs the tool and ends with its status. With `--sample`, none of the user's logins is seen or used. */
export async function runTool(tool) {
  const values = process.argv.slice(2)
  if (!values.includes('--sample')) process.exit(await tool(values))
  const { startSampleModel } = await import('../dist/sample/model/server.js')
  const { prepareAgentHomes } = await import('../dist/sample/model/agent-homes.js')
  const { folder, remove } = makeHomeFolder('tool')
  process.once('exit', remove)
  const { env } = prepareAgentHomes(folder, (await startSampleModel()).url)
  for (const name of Object.keys(process.env)) {
    if (!/^(SystemRoot|TE?MP|TMPDIR)$/i.test(name)) delete process.env[name]
  }
  Object.assign(process.env, env)
  process.exit(await tool(values))
}

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { prepareAgentHomes } from './model/agent-homes.js'
import type { Scenario } from './model/scenarios/scenario.js'
import { startSampleModel } from './model/server.js'
import type { SampleShop } from './shop/server.js'

interface Evaluation {
  runner: string
  home: string
  values: string[]
  scenarios?: Scenario[]
  /** Replaces variables of the runner. */
  env?: Record<string, string>
}

/**
 * Runs the evaluation runner on a sample shop and the sample model, in write mode and as a member with one shop. Nothing
 * of the surrounding environment reaches it. Resolves its exit code.
 */
export async function evaluateOnSample(
  shop: SampleShop,
  { runner, home, values, scenarios, env: replaced }: Evaluation,
): Promise<number> {
  const model = await startSampleModel({ scenarios })
  const env = {
    ...prepareAgentHomes(home, model.url).env,
    WRENFIELD_MCP_URL: `${shop.url}/mcp`,
    WRENFIELD_MCP_TOKEN: shop.tokenFor('m2', 'saebomgyeol'),
    WRENFIELD_EVAL_WRITE_TENANT: '새봄결',
    ...replaced,
  }
  const [code] = await once(spawn(process.execPath, [runner, ...values], { env, stdio: 'inherit' }), 'exit')
  await model.close()
  return code ?? 1
}

import type { BrowserOutcome } from '../../shared/browser.js'
import type { Caller, ToolDefinition, ToolResult } from '../../shared/tools.js'
import { imageResult, textResult } from '../../tools/server/tool-results.js'
import { failure } from './commands.js'
import { contract } from './contract.js'
import type { BrowserHost } from './host.js'
import type { BrowserRepl } from './repl-manager.js'

/** The first block is always the outcome as JSON; pictures and a cell's output follow as blocks of their own. */
function resultOf(tool: string, outcome: BrowserOutcome): ToolResult {
  const without = (field: string) => JSON.stringify({ ...outcome, data: { ...outcome.data, [field]: undefined } })
  const { png, output } = outcome.data ?? {}
  if (typeof png === 'string') return imageResult(without('png'), png)
  if (Array.isArray(output)) return { content: [{ type: 'text', text: without('output') }, ...output] }
  // The agent reads the references in the snapshot's text.
  return textResult(tool === 'browser_snapshot' && outcome.data ? without('items') : JSON.stringify(outcome))
}

export function withStatus(result: ToolResult, status: string): ToolResult {
  return status === 'succeeded'
    ? result
    : Object.defineProperty({ ...result, isError: true }, 'failed', { value: true })
}

/** The contract's tools, executed by the command host and the script supervisor. */
export function buildBrowserTools(
  host: Pick<BrowserHost, 'execute'>,
  { repl }: { repl?: Pick<BrowserRepl, 'run'> } = {},
): ToolDefinition[] {
  function run(tool: string, args: unknown, caller: Caller) {
    if (tool !== 'browser_run') return host.execute(tool, args, caller)
    return repl?.run(args, caller) ?? failure('repl_unavailable', '지속 실행 워커가 연결되지 않았어요.')
  }
  return contract.tools.map((tool) => ({
    ...tool,
    async handler(args, caller) {
      const outcome = await run(tool.name, args, caller)
      return withStatus(resultOf(tool.name, outcome), outcome.status)
    },
  }))
}

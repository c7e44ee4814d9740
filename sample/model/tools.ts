import type { ModelRequest, WireTool } from './request.js'
import type { ToolUse } from './scenarios/scenario.js'

type Input = Record<string, unknown> | string

export interface WireCall extends WireTool {
  /** Some of Codex's tools take plain text. */
  input: Input
}

const patch = (path: string, lines: string[], kind: 'Add' | 'Update') =>
  `*** Begin Patch\n*** ${kind} File: ${path}\n${lines.join('\n')}\n*** End Patch`
const prefixed = (mark: string, text: string) => text.split('\n').map((line) => mark + line)

type Call = [name: string, input: Input]

/** Claude Code shows the content of its plan file, and only in plan mode. */
function nextPlanCall(plan: string, { wireNames, prepared, planFile }: ModelRequest): Call {
  if (!wireNames.has('ToolSearch')) return ['ExitPlanMode', { plan }]
  if (!prepared.includes('EnterPlanMode')) return ['EnterPlanMode', {}]
  if (planFile && !prepared.includes('WritePlan')) return ['Write', { file_path: planFile, content: plan }]
  return ['ExitPlanMode', {}]
}

/** How each agent's own tools want to be called, the first one that the agent offers wins. */
function candidates(use: ToolUse, request: ModelRequest): Call[] {
  if ('shell' in use) {
    const escalation = use.outside && { sandbox_permissions: 'require_escalated', justification: use.outside }
    return [
      ['Bash', { command: use.shell, description: '명령 실행' }],
      // By default Codex answers after ten seconds, without the output of a command that still runs.
      ['exec_command', { cmd: use.shell, yield_time_ms: 30_000, ...escalation }],
      ['bash', { command: use.shell, description: '명령 실행' }],
    ]
  }
  if ('write' in use) {
    return [
      ['Write', { file_path: use.write, content: use.content }],
      ['apply_patch', patch(use.write, prefixed('+', use.content), 'Add')],
      ['write', { filePath: use.write, content: use.content }],
    ]
  }
  if ('edit' in use) {
    return [
      ['Edit', { file_path: use.edit, old_string: use.from, new_string: use.to }],
      ['apply_patch', patch(use.edit, ['@@', ...prefixed('-', use.from), ...prefixed('+', use.to)], 'Update')],
      ['edit', { filePath: use.edit, oldString: use.from, newString: use.to }],
    ]
  }
  if ('read' in use) {
    return [
      ['Read', { file_path: use.read }],
      ['exec_command', { cmd: `cat '${use.read}'` }],
      ['read', { filePath: use.read }],
    ]
  }
  if ('ask' in use) {
    const questions = use.ask.map((question, index) => ({ ...question, id: `question_${index + 1}` }))
    return [
      ['AskUserQuestion', { questions: use.ask.map((question) => ({ multiSelect: false, ...question })) }],
      ['request_user_input', { questions }],
      ['question', { questions: use.ask }],
    ]
  }
  if ('script' in use) return [['exec', use.script]]
  if ('propose' in use) return [nextPlanCall(use.propose, request)]
  if ('todo' in use) {
    return [
      ['TodoWrite', { todos: use.todo.map((todo) => ({ ...todo, activeForm: todo.content })) }],
      ['update_plan', { plan: use.todo.map(({ content, status }) => ({ step: content, status })) }],
      ['todowrite', { todos: use.todo.map((todo, index) => ({ ...todo, id: `${index + 1}`, priority: 'medium' })) }],
    ]
  }
  if ('delegate' in use) {
    return [
      [
        'Agent',
        { description: use.delegate, prompt: use.prompt, subagent_type: 'general-purpose', run_in_background: false },
      ],
      ['Task', { description: use.delegate, prompt: use.prompt, subagent_type: 'general-purpose' }],
      ['spawn_agent', { message: use.prompt, task_name: use.id ?? 'review_check', fork_turns: 'none' }],
      ['task', { description: use.delegate, prompt: use.prompt, subagent_type: 'general' }],
    ]
  }
  return [
    [use.tool, use.input],
    // Agents that are shown only a few of the shop's tools run the others through this one.
    ['wrenfield_execute_tool', { name: use.tool, arguments: use.input }],
  ]
}

const MOST_SEARCHES = 3

/**
 * Codex lets the model call most tools only from JavaScript. The script finds them by name, as many are listed nowhere
 * else, and writes one text for each call.
 */
const scriptOf = (calls: Call[][]) => `const find = (wanted) =>
  ALL_TOOLS.map(({ name }) => name).find((name) => name === wanted || name.endsWith('__' + wanted))
async function call(options) {
  const [wanted, input] = options.find(([name]) => find(name)) ?? options[0]
  if (!find(wanted)) return 'unsupported call: ' + wanted
  const result = await tools[find(wanted)](input)
  for (const block of result.content ?? []) if (block.type === 'image') image(block)
  return result.content?.flatMap(({ text }) => text ?? []).join('\\n') ?? result.output ?? result
}
const calls = ${JSON.stringify(calls)}
for (const { value, reason } of await Promise.allSettled(calls.map(call))) text((value ?? String(reason)) || '(empty)')
`

/** The calls of one response. */
export function wireCalls(uses: ToolUse[], request: ModelRequest): WireCall[] {
  const { wireNames } = request
  const isDirect = (use: ToolUse) =>
    !wireNames.has('exec') || candidates(use, request).some(([name]) => wireNames.has(name))
  const direct = uses.filter(isDirect)
  const inScript = uses.filter((use) => !isDirect(use)).map((use) => candidates(use, request))
  if (inScript.length > 0) direct.push({ script: scriptOf(inScript) })
  return direct.map((use) => wireCall(use, request))
}

/** Finds the call on the wire; a tool that the agent hides behind its tool search is looked up first. */
function wireCall(use: ToolUse, request: ModelRequest): WireCall {
  const { wireNames, searches, announced = [] } = request
  const search = searches < MOST_SEARCHES ? wireNames.get('ToolSearch') : undefined
  const lookUp = (name: string) => search && { ...search, input: { query: `select:${name}`, max_results: 5 } }
  const options = candidates(use, request)
  for (const [name, input] of options) {
    const found = wireNames.get(name) ?? withServerName(name, wireNames)
    if (found) return { ...found, input }
    const hidden = announced.find((fullName) => fullName.endsWith(`__${name}`))
    const call = hidden && lookUp(hidden)
    if (call) return call
  }
  const [name, input] = options[0]!
  return lookUp(name) ?? { name, input }
}

/** OpenCode puts only an underscore between a server's name and its tool's: `wrenfield-screen_screen_snapshot`. */
function withServerName(name: string, wireNames: ModelRequest['wireNames']): WireTool | undefined {
  for (const [bare, wire] of wireNames) {
    const hasKnownServer = bare !== wire.name || wire.namespace
    if (!hasKnownServer && bare.slice(bare.indexOf('_') + 1) === name) return wire
  }
  return undefined
}

import type { ModelRequest, WireTool } from './request.js'
import type { ToolUse } from './scenarios/scenario.js'

export interface WireCall extends WireTool {
  input: Record<string, unknown>
}

const patch = (path: string, lines: string[], kind: 'Add' | 'Update') =>
  `apply_patch <<'PATCH'\n*** Begin Patch\n*** ${kind} File: ${path}\n${lines.join('\n')}\n*** End Patch\nPATCH`
const prefixed = (mark: string, text: string) => text.split('\n').map((line) => mark + line)

type Call = [name: string, input: Record<string, unknown>]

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
      ['exec_command', { cmd: use.shell, ...escalation }],
      ['bash', { command: use.shell, description: '명령 실행' }],
    ]
  }
  if ('write' in use) {
    return [
      ['Write', { file_path: use.write, content: use.content }],
      ['exec_command', { cmd: patch(use.write, prefixed('+', use.content), 'Add') }],
      ['write', { filePath: use.write, content: use.content }],
    ]
  }
  if ('edit' in use) {
    return [
      ['Edit', { file_path: use.edit, old_string: use.from, new_string: use.to }],
      [
        'exec_command',
        { cmd: patch(use.edit, ['@@', ...prefixed('-', use.from), ...prefixed('+', use.to)], 'Update') },
      ],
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

/** Finds the call on the wire; a tool that the agent hides behind its tool search is looked up first. */
export function wireCall(use: ToolUse, request: ModelRequest): WireCall {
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

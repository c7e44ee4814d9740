import { fieldsOf, textOr } from './read-value.js'

/** Runs the shop's other tools for agents that see only a few of them. */
export const EXECUTE_TOOL = 'wrenfield_execute_tool'

/** The tool that a call runs through `EXECUTE_TOOL`; undefined for any other call, and while its input is unknown. */
export function executedTool(title: string, input: unknown): string | undefined {
  if (!title.endsWith(EXECUTE_TOOL)) return undefined
  const { name, arguments: values } = fieldsOf(input)
  // Codex reports server, tool and arguments.
  const tool = name ?? fieldsOf(values).name
  return textOr(tool, undefined)
}

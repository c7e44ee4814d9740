import { fieldsOf, listOf } from '../../src/shared/read-value.js'

type Fields = Record<string, unknown>

const COMBINATORS = ['allOf', 'anyOf', 'oneOf', 'not', 'enum']
const TYPES = ['type', 'anyOf', 'enum', '$ref']
const LONGEST_NAME = 64

/** The path to the first parameter without a type, or list without one for its items. */
function untyped(schema: Fields, path = ''): string | undefined {
  const inner = Object.entries(fieldsOf(schema.properties)).map(([name, value]) => [`${path}${name}`, value] as const)
  if (schema.items || [schema.type].flat().includes('array')) inner.push([`${path}[]`, schema.items])
  for (const [name, value] of inner) {
    const fields = fieldsOf(value)
    const found = TYPES.some((key) => key in fields) ? untyped(fields, `${name}.`) : name
    if (found) return found
  }
  return undefined
}

/** The tools in any of the three formats. */
const toolsOf = (tools: unknown): Fields[] =>
  listOf(tools)
    .map(fieldsOf)
    .flatMap((tool) =>
      tool.type === 'namespace' ? toolsOf(tool.tools) : [tool.function ? fieldsOf(tool.function) : tool],
    )

function complaintAbout({ name, parameters, input_schema: input }: Fields): string | undefined {
  const schema = fieldsOf(parameters ?? input)
  const top = COMBINATORS.find((key) => key in schema)
  if (top) return `Invalid schema for function '${name}': '${top}' is not supported at the top level`
  const path = untyped(schema)
  if (path) return `Invalid schema for function '${name}': At path 'properties.${path}': type is not defined`
  if (String(name).length > LONGEST_NAME) return `'${name}': String should have at most ${LONGEST_NAME} characters`
  return undefined
}

/** The response to a request with a tool that a vendor's service doesn't accept; null when all are fine. */
export function refusalOf(body: unknown): object | null {
  const { tools, input } = fieldsOf(body)
  // Codex adds what its tool search has found to the conversation.
  const all = [...toolsOf(tools), ...listOf(input).flatMap((item) => toolsOf(fieldsOf(item).tools))]
  const message = all.map(complaintAbout).find(Boolean)
  if (!message) return null
  const error = { type: 'invalid_request_error', message }
  const isAnthropic = all.some((tool) => 'input_schema' in tool)
  return isAnthropic
    ? { type: 'error', error }
    : { error: { ...error, param: 'tools', code: 'invalid_function_parameters' } }
}

import { type Runtime, Session } from 'node:inspector'
import { builtinModules, createRequire } from 'node:module'
import { constants, createContext, runInContext, Script } from 'node:vm'
import { fieldsOf } from '../../shared/read-value.js'

const CONTEXT_NAME = 'browser-repl'
const RECEIVER = '__receiver'
const REDECLARATION_RETRIES = 3

export type Completion = { value: unknown } | { error: unknown }

/** At a prompt `{ a: 1 }` means an object, not a block. */
function asExpression(source: string) {
  if (!/^\s*\{.*\}\s*$/s.test(source)) return source
  try {
    new Script(`async () => (${source}\n)`)
    return `(${source}\n)`
  } catch {
    return source
  }
}

/** The name that a cell couldn't declare because an earlier one has. */
function redeclaredName(error: unknown) {
  const { name, message } = fieldsOf(error)
  return name === 'SyntaxError' && /^Identifier '(.+)' has already been declared$/.exec(String(message))?.[1]
}

/** The engine redeclares a name only with the same kind of declaration. Another kind becomes an assignment. */
function withoutRedeclaration(source: string, name: string) {
  const literal = name.replaceAll('$', '\\$')
  const variable = new RegExp(`^([ \\t]*)(?:let|const|var)\\s+${literal}\\s*=`, 'm')
  if (variable.test(source)) return source.replace(variable, (_, indent) => `${indent}${name} =`)
  const type = new RegExp(`^([ \\t]*)class\\s+${literal}(?![\\p{ID_Continue}$])`, 'mu')
  return type.test(source) ? source.replace(type, (_, indent) => `${indent}${name} = class ${name}`) : null
}

/** Adds what a script expects at Node's own prompt: its globals, `require` and the built-in modules. */
function addPromptGlobals(context: Record<string, unknown>) {
  const require = createRequire(import.meta.url)
  const present = new Set<string>(runInContext('Object.getOwnPropertyNames(globalThis)', context))
  const offer = (name: string, load: () => unknown) => {
    if (present.has(name)) return
    present.add(name)
    const set = (value: unknown) => Object.defineProperty(context, name, { value, writable: true, configurable: true })
    Object.defineProperty(context, name, { get: load, set, configurable: true })
  }
  offer('require', () => require)
  offer('global', () => runInContext('globalThis', context))
  for (const name of Object.getOwnPropertyNames(globalThis)) offer(name, () => Reflect.get(globalThis, name))
  for (const name of builtinModules) if (/^[a-z]\w*$/.test(name)) offer(name, () => require(name))
}

/**
 * Evaluates sources in one context of their own, with top-level `await` and bindings that last. It uses the inspector's
 * console mode: Node's own REPL passes errors to a private domain instead of its callback.
 */
export async function createEvaluator(globals: Record<string, unknown>) {
  const session = new Session()
  session.connect()
  const post = (method: string, params: object) =>
    new Promise<Partial<Runtime.EvaluateReturnType>>((resolve, reject) =>
      session.post(method, params, (error, result) => (error ? reject(error) : resolve(result ?? {}))),
    )

  let contextId = 0
  session.on('Runtime.executionContextCreated', ({ params }) => {
    if (params.context.name === CONTEXT_NAME) contextId = params.context.id
  })
  await post('Runtime.enable', {})
  const context = createContext(
    {},
    { name: CONTEXT_NAME, importModuleDynamically: constants.USE_MAIN_CONTEXT_DEFAULT_LOADER },
  )
  await post('Runtime.disable', {})
  Object.assign(context, globals)
  addPromptGlobals(context)

  // The inspector returns descriptions only. The values themselves are passed through this function.
  let received: unknown
  context[RECEIVER] = (value: unknown) => {
    received = value
  }
  const receiver = (await post('Runtime.evaluate', { expression: RECEIVER, contextId })).result?.objectId
  delete context[RECEIVER]

  async function liveValue({ objectId, unserializableValue, value }: Partial<Runtime.RemoteObject> = {}) {
    await post('Runtime.callFunctionOn', {
      objectId: receiver,
      functionDeclaration: 'function (value) { this(value) }',
      arguments: [objectId ? { objectId } : { unserializableValue, value }],
    })
    return received
  }

  async function evaluate(source: string, retries = REDECLARATION_RETRIES): Promise<Completion> {
    const { result, exceptionDetails } = await post('Runtime.evaluate', {
      expression: `${asExpression(source)}\n//# sourceURL=${CONTEXT_NAME}`,
      contextId,
      replMode: true,
      awaitPromise: true,
      objectGroup: CONTEXT_NAME,
    })
    const value = await liveValue(exceptionDetails?.exception ?? result)
    await post('Runtime.releaseObjectGroup', { objectGroup: CONTEXT_NAME })
    if (!exceptionDetails) return { value }
    const name = redeclaredName(value)
    if (!name || retries === 0) return { error: value }
    // Nothing of the cell has run yet. An assignment shows whether the name is a constant.
    const probe = await post('Runtime.evaluate', { expression: `${name} = ${name}`, contextId, replMode: true })
    const rewritten = !probe.exceptionDetails && withoutRedeclaration(source, name)
    if (rewritten) return evaluate(rewritten, retries - 1)
    return {
      error: new SyntaxError(`${name}: 앞 셀에서 이미 선언한 이름이에요. 다른 이름을 쓰거나 const로 다시 선언하세요.`),
    }
  }

  // The inspector alone would not keep the context from being collected.
  return { context, evaluate }
}

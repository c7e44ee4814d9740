import { setTimeout as pause } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import { fieldsOf } from '../../../shared/read-value.js'
import type { CommandContext } from '../tab-driver.js'
import { type FrameTarget, MAIN_FRAME, MAIN_SESSION } from './frame.js'
import { messageFor, refusal, uncertain, unlessEnded } from './refusals.js'
import type { PageSession } from './session.js'

const MAX_DETAIL = 160

type Commands = ProtocolMapping.Commands

/** A JavaScript object of the page. */
export interface Remote {
  objectId: string
  sessionId: string
}

function resultOf({ result, exceptionDetails }: Protocol.Runtime.EvaluateResponse) {
  if (!exceptionDetails) return result
  const detail = (exceptionDetails.exception?.description ?? exceptionDetails.text).slice(0, MAX_DETAIL)
  throw refusal('evaluation_error', messageFor('evaluation_error') + (detail && ` (${detail})`))
}

/** A navigation caused by the last input of a click or key press is an ordinary outcome. */
const isLastInput = (params: unknown) => ['mouseReleased', 'keyUp'].includes(String(fieldsOf(params).type))

/**
 * One command's access to the page. Before and after every protocol call it checks that the command may continue; when
 * `guarded`, also that the document has not been replaced. `dispose` releases the page objects that it received.
 */
export function createPageCommand(page: PageSession, context: CommandContext, { guarded = false } = {}) {
  const { generation, documents } = page
  const held: Remote[] = []
  let isDispatched = false
  let outlivesAddress = false

  function checkAlive() {
    context.check()
    if (page.webContents.isDestroyed()) throw refusal('tab_closed')
  }

  function check() {
    checkAlive()
    const isSame = outlivesAddress ? page.documents === documents : page.generation === generation
    if (guarded && !isSame) throw isDispatched ? uncertain('document_changed') : refusal('stale_ref')
  }

  async function send<Method extends keyof Commands>(
    method: Method,
    params: NonNullable<Commands[Method]['paramsType'][0]> | Record<string, never>,
    sessionId = MAIN_SESSION,
  ) {
    check()
    await page.connect(context.signal)
    check()
    const result = await page.send(method, params, sessionId, context.signal).catch((error: unknown) => {
      // A command whose document was replaced fails with a protocol message; the check throws the real reason.
      check()
      throw error
    })
    if (isLastInput(params)) checkAlive()
    else check()
    return result as Commands[Method]['returnType']
  }

  function hold({ objectId }: Protocol.Runtime.RemoteObject, sessionId: string): Remote | undefined {
    if (!objectId) return undefined
    held.push({ objectId, sessionId })
    return held.at(-1)
  }

  async function callOn(remote: Remote, functionDeclaration: string, values: unknown[], options: object) {
    const request = { objectId: remote.objectId, functionDeclaration, arguments: values.map((value) => ({ value })) }
    return resultOf(await send('Runtime.callFunctionOn', { ...request, ...options }, remote.sessionId))
  }

  async function evaluate(expression: string, { sessionId, contextId }: FrameTarget, options: object) {
    return resultOf(
      await send('Runtime.evaluate', { expression, contextId, awaitPromise: true, ...options }, sessionId),
    )
  }

  return {
    page,
    signal: context.signal,
    isUsers: context.user,
    untilShown: context.untilShown,
    mayRunCode: context.mayRunCode,
    check,
    send,
    callOn,
    evaluate,
    hold,

    /** Called right before the first step that can change the page. */
    willChange() {
      context.willChange()
      isDispatched = true
    },
    get isDispatched() {
      return isDispatched
    },
    /** From now on, only another document ends the command. An address alone may change. */
    outliveAddress() {
      outlivesAddress = true
    },

    /** Runs a page function on an object. A result with `error` is thrown as that code, with its message if it has one. */
    async call<Value>(remote: Remote, declaration: string, ...values: unknown[]): Promise<Value> {
      const { value } = await callOn(remote, declaration, values, { returnByValue: true, awaitPromise: true })
      if (typeof value?.error === 'string') throw refusal(value.error, value.message)
      return value
    },

    async read<Value>(expression: string, target = MAIN_FRAME): Promise<Value> {
      return (await evaluate(expression, target, { returnByValue: true })).value
    },

    /** In every frame whose scripts are known. Those that don't answer are left out. */
    async readAll<Value>(expression: string) {
      const answers = page.allContexts().map((context) => this.read<Value>(expression, context))
      return (await Promise.allSettled(answers)).flatMap((answer) => ('value' in answer ? [answer.value] : []))
    },

    async evalObject(expression: string, target: FrameTarget) {
      return hold(await evaluate(expression, target, { userGesture: true }), target.sessionId)
    },

    async resolve(backendNodeId: number, sessionId: string, executionContextId?: number) {
      const request = { backendNodeId, executionContextId, objectGroup: 'wrenfield-browser' }
      const found = await send('DOM.resolveNode', request, sessionId).catch(unlessEnded)
      const remote = found && hold(found.object, sessionId)
      if (!remote) throw refusal('stale_ref')
      return remote
    },

    sleep: (milliseconds: number) =>
      pause(milliseconds, undefined, { signal: context.signal }).catch(() => {
        throw refusal('execution_canceled')
      }),

    dispose() {
      for (const { objectId, sessionId } of held.splice(0))
        page.sendWithoutResult('Runtime.releaseObject', { objectId }, sessionId)
    },
  }
}

export type PageCommand = ReturnType<typeof createPageCommand>

import { messageOf } from '../shared/message-of.js'

/** Runs a feature's step at once. A step fails alone: it is logged, and the following ones still run. */
export function runStep(feature: string, step: () => unknown): Promise<unknown> | undefined {
  const warn = (error: unknown) => console.warn(`[${feature}] 처리하지 못했어요:`, messageOf(error))
  try {
    const result = step()
    return result instanceof Promise ? result.catch(warn) : undefined
  } catch (error) {
    warn(error)
    return undefined
  }
}

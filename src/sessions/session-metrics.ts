/*
 * Measures one stage of an agent session in a single record. The record is created at the
 * beginning, changed in place by the updates that arrive, and completed and returned at the end.
 * Its status starts as `error` or `disposed` and isn't changed here, so any other result has to be
 * written by the caller.
 */
import { type AgentMetricsRecord, type AgentUpdate, type ConfigOption, isVendorId } from '../shared/sessions.js'
import type { OptionPreferences } from './agent-session-options.js'
import { pickModelOption } from './session-options.js'

/** A measurement in progress. Drivers add the models they try to its record. */
export interface Measurement {
  /**
   * From `performance.now()`, so it only serves to compute differences and is no date.
   */
  startedAt: number
  record: AgentMetricsRecord
}

interface MeasuredSession {
  readonly opts: { readonly vendor: string; readonly options?: OptionPreferences }
  readonly configOptions: readonly ConfigOption[]
  readonly disposed: boolean
  readonly modelFallback: { from: string | null; to: string } | null
}

/** Returns a model id that may be recorded. Free text and objects never reach a record. */
export const metricModel = (value: unknown): string | null =>
  typeof value === 'string' && /^[A-Za-z0-9][A-Za-z0-9._:/-]{0,127}$/.test(value) ? value : null

const currentModel = (session: MeasuredSession) => pickModelOption(session.configOptions)?.currentValue

/**
 * An empty current model falls back to the preferred one. Only prompts get the response and tool
 * fields.
 */
export function beginMeasurement(stage: AgentMetricsRecord['stage'], session: MeasuredSession): Measurement {
  return {
    startedAt: performance.now(),
    record: {
      stage,
      vendor: isVendorId(session.opts.vendor) ? session.opts.vendor : 'unknown',
      status: session.disposed ? 'disposed' : 'error',
      durationMs: 0,
      selectedModel: metricModel(currentModel(session) || session.opts.options?.model),
      attemptedModels: [],
      fallbackCount: 0,
      ...(stage === 'prompt' ? { firstResponseMs: null, firstToolMs: null, toolCount: 0 } : {}),
    },
  }
}

/**
 * Call it once: a second call for a start would add the current model to the attempts again.
 */
export function endMeasurement({ startedAt, record }: Measurement, session: MeasuredSession): AgentMetricsRecord {
  record.durationMs = performance.now() - startedAt
  if (record.stage === 'start') {
    const model = metricModel(currentModel(session))
    // A model known from the beginning stays. Otherwise the one that a fallback replaced counts as
    // selected, before the current one.
    record.selectedModel ??= metricModel(session.modelFallback?.from) ?? model
    if (model) record.attemptedModels.push(model)
    record.fallbackCount = session.modelFallback ? 1 : 0
  }
  return record
}

/**
 * `??=` keeps the time of the first chunk and the first tool call; later ones only raise the tool
 * count.
 */
export function measureUpdate({ startedAt, record }: Measurement, { sessionUpdate }: AgentUpdate) {
  if (sessionUpdate === 'agent_message_chunk') {
    record.firstResponseMs ??= performance.now() - startedAt
  } else if (sessionUpdate === 'tool_call') {
    record.firstToolMs ??= performance.now() - startedAt
    record.toolCount = (record.toolCount ?? 0) + 1
  }
}

import { accessSync, constants } from 'node:fs'
import type { ConfigOption, PromptBlock, PromptResult, SessionUpdate } from '../../shared/sessions.js'
import { AcpAgentSession, type AcpSessionOptions, requestCancelled } from '../acp/acp-session.js'
import { prepareQuorlixEngine, type QuorlixLaunch } from './engine-launch.js'
import { type AttemptLimits, boundAttempt, promptWithFallback } from './free-turn.js'
import {
  ENGINE_MODELS,
  enginePath,
  MODEL,
  MODEL_NAMES,
  MODELS,
  modelIdOf,
  modelValue,
  publicOptions,
  supported,
  UNSUPPORTED_COMPUTER,
} from './quorlix-engine.js'

const LIMITS: AttemptLimits = { attemptMs: 90_000, settleMs: 5_000 }

export interface QuorlixSessionOptions extends AcpSessionOptions {
  /** Replaces the built-in engine and the check whether this computer can run it. */
  engine?: { supported: boolean; path: string }
  limits?: AcpSessionOptions['limits'] & Partial<AttemptLimits>
}

/** The free engine: an OpenCode build of the app's own that shows itself as one product with one model. */
export class QuorlixSession extends AcpAgentSession<QuorlixSessionOptions> {
  /** Set by the start, before anything else needs it. */
  #quorlixLaunch!: QuorlixLaunch
  /** The running turn is answered by the hidden model. */
  #fallbackActive = false
  /** Updates are checked one after the other. Resolves after the last one. */
  #updateQueue: Promise<void> = Promise.resolve()

  protected override async resolveLaunch(plugin: string) {
    const { cwd, options, engine = { supported: supported(), path: enginePath() } } = this.opts
    if (!engine.supported) throw new Error(UNSUPPORTED_COMPUTER)
    this.#quorlixLaunch = await prepareQuorlixEngine(cwd, options?.model, engine.path, [plugin])
    const { command, args, env, service } = this.#quorlixLaunch
    if (!isExecutable(command)) throw new Error('내장 무료 엔진이 준비되지 않았어요. 앱을 다시 설치해 주세요.')
    return { launch: { command, args, env, quiet: true }, service }
  }

  protected override async applyPreferences() {
    const preferred = modelIdOf(this.opts.options?.model, MODELS)
    await this.setConfigOption('model', modelValue(preferred ?? MODEL))
    await super.applyPreferences()
  }

  protected override receiveUpdate(record: SessionUpdate) {
    // Noted on arrival: an answer that is still being checked counts, too.
    this.noteActivity(record.update)
    this.#updateQueue = this.#updateQueue.then(async () => {
      if (this.isIgnoringUpdates || !(await this.#quorlixLaunch.isPublicUpdate(record)) || this.isIgnoringUpdates)
        return
      if (this.#fallbackActive && record.update.sessionUpdate === 'config_option_update') return
      super.receiveUpdate(record)
    })
  }

  protected override shownOptions(options: ConfigOption[]) {
    return publicOptions(options)
  }

  protected override async changeOption(id: string, value: string) {
    if (id !== 'model') throw new Error('추론 강도는 낮음으로 고정돼요.')
    if (!modelIdOf(value, this.#fallbackActive ? ENGINE_MODELS : MODELS)) throw new Error('선택할 수 없는 모델이에요.')
    await this.#quorlixLaunch.checkFreeModel(value)
    const options = await super.changeOption(id, value)
    const effort = options?.find((option) => option.id === 'effort')
    const canLower = effort && effort.currentValue !== 'low' && effort.options.some((choice) => choice.value === 'low')
    return canLower ? super.changeOption('effort', 'low') : options
  }

  /** The quota watch ends an attempt at its limit, and another model may follow. */
  protected override limitError() {
    return null
  }

  /** Runs the prompt on the selected model, or on the hidden one when that fails early. */
  protected override async runPrompt(input: string | PromptBlock[], model: string | null): Promise<PromptResult> {
    const selected = model ?? modelValue(MODEL)
    try {
      return await promptWithFallback({
        selected,
        attempt: async (candidate) => {
          if (this.userCancelled || this.disposed) throw requestCancelled()
          await this.#quorlixLaunch.checkFreeModel(candidate)
          return this.#runAttempt(super.runPrompt(input, candidate))
        },
        switchTo: async (candidate) => {
          this.#fallbackActive = true
          await this.setConfigOption('model', candidate)
        },
        isUntouched: () => !(this.disposed || this.userCancelled || this.turnHasTools || this.turnHasOutput),
        onFallback: () => {
          if (this.promptMetrics) this.promptMetrics.record.fallbackCount += 1
          this.notify('onFallback', MODEL_NAMES[MODEL]!)
        },
      })
    } catch (error) {
      // A stop may come before the request was sent.
      if (this.userCancelled && !this.disposed) return { stopReason: 'cancelled' }
      this.endAgent()
      throw error
    } finally {
      await this.#leaveFallback(selected)
    }
  }

  async #runAttempt(answer: Promise<PromptResult>) {
    try {
      return await boundAttempt(answer, {
        limits: { ...LIMITS, ...this.opts.limits },
        watchQuota: (signal) => this.#quorlixLaunch.watchQuota(this.sessionId!, signal),
        stop: () => this.stopPrompt(),
        onStuck: () => this.endAgent(),
        isAnswered: () => this.answered !== null,
      })
    } catch (error) {
      if (this.answered) return this.answered
      throw error
    } finally {
      // The turn ends after the last update of its answer was delivered.
      let last: Promise<void>
      do {
        last = this.#updateQueue
        await last
      } while (last !== this.#updateQueue)
    }
  }

  /** The next turn begins on the model that the user sees. */
  async #leaveFallback(selected: string) {
    const wasActive = this.#fallbackActive
    this.#fallbackActive = false
    if (!wasActive || this.disposed) return
    try {
      await this.setConfigOption('model', selected)
    } catch (error) {
      this.endAgent()
      throw error
    }
  }
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

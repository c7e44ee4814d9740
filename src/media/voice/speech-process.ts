import { createRequire } from 'node:module'
import { childProcesses } from '../../base/child-processes.js'
import { scriptEnvironment } from '../../base/script-environment.js'
import { RECORDING_RATE, type SpeechAudio } from '../../shared/voice.js'
import type { SynthesisOptions } from './supertonic.js'

export interface SpeechOperations {
  /** The default hub of the recognition library. */
  hubUrl(): Promise<string>
  transcribe(samples: Float32Array, language: string | null): Promise<string>
  synthesize(text: string, options: SynthesisOptions): Promise<SpeechAudio>
}

/** The libraries didn't load; a model didn't load or run; the process exited or hung before its reply. */
export type SpeechFailure = 'runtime' | 'model' | 'exited'
export type SpeechRequest = { id: number; name: keyof SpeechOperations; values: unknown[] }
export type SpeechReply = { id: number } & ({ value: unknown } | { failure: SpeechFailure; message: string })

export class SpeechError extends Error {
  constructor(
    readonly failure: SpeechFailure,
    message: string,
  ) {
    super(message)
  }
}

/** Whether the inference runtime comes with a binary for this computer. Nothing is loaded to find out. */
export function isSpeechSupported(platform: string = process.platform, arch: string = process.arch) {
  try {
    createRequire(import.meta.url).resolve(`onnxruntime-node/bin/napi-v6/${platform}/${arch}/onnxruntime_binding.node`)
    return true
  } catch {
    return false
  }
}

/** Generous for a slow computer: the time to load a model, and more for each second heard or letter spoken. */
function timeLimitMs([input]: unknown[]) {
  const seconds = input instanceof Float32Array ? input.length / RECORDING_RATE : 0
  const letters = typeof input === 'string' ? input.length : 0
  return 120_000 + seconds * 5_000 + letters * 100
}

function startWorker(workerPath: string, modelsFolder: string) {
  const child = childProcesses.start(process.execPath, [workerPath, modelsFolder], {
    // The runtime would otherwise write a device id and send telemetry to its maker.
    env: { ...scriptEnvironment(), ORT_DISABLE_TELEMETRY: '1' },
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    serialization: 'advanced',
  })
  const pending = new Map<number, PendingRequest>()
  let lastId = 0
  let isRetired = false
  let watchdog: NodeJS.Timeout | undefined

  function retire() {
    isRetired = true
    if (pending.size === 0) void childProcesses.end(child, 0)
  }

  function failAll(message: string) {
    isRetired = true
    for (const { reject } of pending.values()) reject(new SpeechError('exited', message))
    pending.clear()
    clearTimeout(watchdog)
  }

  function giveUp(message: string) {
    failAll(message)
    retire()
  }

  /** Requests share the process's one thread, so the next reply may take as long as all of them together. */
  function watch() {
    clearTimeout(watchdog)
    const limitMs = [...pending.values()].reduce((sum, request) => sum + request.limitMs, 0)
    if (limitMs > 0) watchdog = setTimeout(giveUp, limitMs, 'the speech process stopped answering')
  }

  child.on('message', (reply: SpeechReply) => {
    const request = pending.get(reply.id)
    pending.delete(reply.id)
    watch()
    if ('failure' in reply) request?.reject(new SpeechError(reply.failure, reply.message))
    else request?.resolve(reply.value)
    // The libraries cache failed loads; only a new process retries them.
    if (isRetired || 'failure' in reply) retire()
  })
  child.on('exit', (code, signal) => failAll(`the speech process ended with ${signal ?? code}`))
  child.on('error', (error) => giveUp(error.message))

  return {
    isRetired: () => isRetired,
    retire,
    ask: (name: SpeechRequest['name'], values: unknown[]) =>
      new Promise((resolve, reject) => {
        const request: SpeechRequest = { id: ++lastId, name, values }
        pending.set(request.id, { resolve, reject, limitMs: timeLimitMs(values) })
        watch()
        child.send(request)
      }),
  }
}

interface PendingRequest {
  limitMs: number
  resolve(value: unknown): void
  reject(error: Error): void
}

/**
 * Runs the speech models in a child process, started on first use. Inference blocks its thread until it has finished,
 * and terminating a worker thread during inference would abort the whole app.
 */
export function createSpeechProcess(workerPath: string, modelsFolder: string) {
  let worker: ReturnType<typeof startWorker> | undefined

  return {
    ask<Name extends keyof SpeechOperations>(name: Name, ...values: Parameters<SpeechOperations[Name]>) {
      if (!worker || worker.isRetired()) worker = startWorker(workerPath, modelsFolder)
      return worker.ask(name, values) as ReturnType<SpeechOperations[Name]>
    },
    /** Frees the loaded models: the process ends once its running requests are answered. */
    unload: () => worker?.retire(),
  }
}

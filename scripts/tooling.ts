import type { SpawnOptions } from 'node:child_process'
import { createHash } from 'node:crypto'
import { createReadStream, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { childProcesses } from '../src/base/child-processes.js'
import { type RunOptions, runProgram } from '../src/base/run-program.js'
import * as constants from '../src/shared/product-constants.js'

export const APP_ROOT = fileURLToPath(new URL('..', import.meta.url))
/** Starts another tool when its name follows. */
export const TOOL_RUNNER = join(APP_ROOT, 'scripts/run.mjs')

/** The product's addresses and the release settings. */
export const PRODUCT_CONSTANTS: object = constants
export type ReleaseSettings = typeof constants.RELEASE_SETTINGS

/** Refuses with the names of the settings that have no value. */
export function requireSettings<Name extends keyof ReleaseSettings>(
  names: readonly Name[],
  settings = constants.RELEASE_SETTINGS,
): Pick<ReleaseSettings, Name> {
  const empty = names.filter((name) => !settings[name].trim())
  if (empty.length)
    throw new Error(`src/shared/product-constants.ts의 RELEASE_SETTINGS에 값이 없어요: ${empty.join(', ')}`)
  return settings
}

/** Refuses with the names of the product's constants that still hold a placeholder. */
export function requireAddresses(values = PRODUCT_CONSTANTS) {
  const names = Object.entries(values)
    .filter(([, value]) => /\bexample\b|\bid0+\b/.test(JSON.stringify(value)))
    .map(([name]) => name)
  ensure(!names.length, `src/shared/product-constants.ts에 실제 주소가 없어요: ${names.join(', ')}`)
}

/** Runs a command and returns its trimmed output; fails unless it exits with 0. */
export type Run = (command: string, values: string[]) => Promise<string>

/** Uploading an archive over a slow line takes the longest. */
const COMMAND_MS = 60 * 60_000

export const createRun =
  (options: Partial<RunOptions> = {}): Run =>
  async (command, values) => {
    const limits = { timeoutMs: COMMAND_MS, maxBytes: 2 * 1024 * 1024 }
    const { code, stdout, stderr, failure } = await runProgram(command, values, { ...limits, ...options })
    if (code === 0) return stdout.trim()
    // Later arguments may be passwords.
    const message = `${command} ${values[0]}: ${failure?.message ?? (stderr.trim() || `종료 코드 ${code}`)}`
    throw Object.assign(new Error(message), { exitStatus: code ?? 1 })
  }

/** Runs a command whose output is not captured, and returns its status: 1 when it has none. */
export function runToEnd(command: string, values: string[], options: SpawnOptions = {}) {
  return new Promise<number>((resolve) => {
    childProcesses
      .start(command, values, { stdio: ['ignore', 'inherit', 'inherit'], ...options })
      .once('error', (error) => {
        console.error(error.message)
        resolve(1)
      })
      .once('exit', (code) => resolve(code ?? 1))
  })
}

/** The folder is private, and is removed even when the tool is killed. */
export async function withTemporaryFolder<Value>(prefix: string, work: (folder: string) => Promise<Value>) {
  const folder = childProcesses.makeTemporaryFolder(prefix)
  try {
    return await work(folder.path)
  } finally {
    folder.remove()
  }
}

export function ensure(condition: unknown, refusal: string): asserts condition {
  if (!condition) throw new Error(refusal)
}

/** Replaces a step's error by a sentence that says what to do. The original error becomes its cause. */
export async function orRefuse<Value>(refusal: string, step: () => Value | Promise<Value>) {
  try {
    return await step()
  } catch (cause) {
    throw new Error(refusal, { cause })
  }
}

export async function hashFile(path: string, algorithm: 'sha256' | 'sha512', encoding: 'hex' | 'base64') {
  const hash = createHash(algorithm)
  for await (const chunk of createReadStream(path)) hash.update(chunk)
  return hash.digest(encoding)
}

export const readJson = (path: string) => JSON.parse(readFileSync(path, 'utf8'))
export const writeJson = (path: string, value: unknown) => writeFileSync(path, `${JSON.stringify(value, null, 2)}\n`)
export const sourceVersion = (root: string): string => readJson(join(root, 'package.json')).version

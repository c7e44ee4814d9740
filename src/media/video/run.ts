import { basename, dirname } from 'node:path'
import { runProgram } from '../../base/run-program.js'

const MAX_OUTPUT_BYTES = 16 * 1024 * 1024

/** melt exits with 0 when a clip is missing or the project file is broken; only this line reports it. */
export const LOAD_FAILURE = /failed to load/i

/**
 * The environment of the engine's programs. On Linux captions are silently omitted unless Qt renders off screen
 * and some display is set; the fonts are those of the `fonts` folder beside the programs.
 */
export function engineEnv(program: string): NodeJS.ProcessEnv {
  if (process.platform !== 'linux') return process.env
  return { ...process.env, QT_QPA_PLATFORM: 'offscreen', DISPLAY: ':none', XDG_DATA_HOME: dirname(program) }
}

const failureOf = (program: string, lines: string[]) =>
  new Error(`${basename(program)} 실패: ${lines.slice(-3).join(' ')}`)

/** Runs one of the engine's programs to its end, and throws its last output unless it succeeded. */
export async function run(
  program: string,
  values: readonly string[],
  { timeout = 120_000, cwd }: { timeout?: number; cwd?: string } = {},
) {
  const options = { cwd, env: engineEnv(program), timeoutMs: timeout, maxBytes: MAX_OUTPUT_BYTES }
  const { code, stdout, stderr, failure } = await runProgram(program, values, options)
  if (code === 0) return { stdout, stderr }
  throw failureOf(program, (failure?.message || stderr.trim() || `종료 코드 ${code}`).split(/[\r\n]+/))
}

export type Run = typeof run

/** Runs melt on a project's files; a file that it could not load is a failure whatever its exit code. */
export async function runOnProject(melt: string, values: readonly string[], options: { timeout: number; cwd: string }) {
  const { stderr } = await run(melt, values, options)
  const failures = stderr.split(/[\r\n]+/).filter((line) => LOAD_FAILURE.test(line))
  if (failures.length > 0) throw failureOf(melt, failures)
}

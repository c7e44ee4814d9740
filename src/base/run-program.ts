import { childProcesses } from './child-processes.js'

export interface RunOptions {
  cwd?: string
  env?: NodeJS.ProcessEnv
  /** The program's whole standard input; without it there is none. */
  input?: string
  timeoutMs: number
  /** Of each stream. */
  maxBytes?: number
  signal?: AbortSignal
}

export interface ProgramResult {
  /** Null when the program did not exit by itself. */
  code: number | null
  stdout: string
  stderr: string
  /** Why there is no exit code. `missing`: the program, or its working folder, does not exist. */
  failure?: { reason: 'missing' | 'start' | 'timeout' | 'output' | 'aborted' | 'signal'; message: string }
}

/** A daemon that the program started may keep its pipes open forever. */
const PIPE_WAIT_MS = 1_000

/** Runs a program without a shell, with a time limit and bounded output. Never rejects. */
export function runProgram(
  program: string,
  values: readonly string[],
  { cwd, env, input, timeoutMs, maxBytes = 1024 * 1024, signal }: RunOptions,
): Promise<ProgramResult> {
  const notStarted = (error: NodeJS.ErrnoException): ProgramResult => ({
    code: null,
    stdout: '',
    stderr: '',
    failure: { reason: error.code === 'ENOENT' ? 'missing' : 'start', message: error.message },
  })

  return new Promise<ProgramResult>((resolve) => {
    const stdin = input === undefined ? 'ignore' : 'pipe'
    const child = childProcesses.start(program, values, { cwd, env, stdio: [stdin, 'pipe', 'pipe'] })
    child.on('error', (error) => resolve(notStarted(error)))
    if (child.pid === undefined) return
    // A program that exits without reading its input reports the reason in its exit code.
    child.stdin?.on('error', () => {}).end(input)

    let failure: ProgramResult['failure']
    function stop(reason: 'timeout' | 'output' | 'aborted', message: string) {
      if (failure) return
      failure = { reason, message }
      void childProcesses.end(child)
    }
    function collect(stream: NodeJS.ReadableStream | null) {
      const chunks: Buffer[] = []
      let size = 0
      stream?.on('data', (chunk: Buffer) => {
        if (size < maxBytes) chunks.push(chunk.subarray(0, maxBytes - size))
        size += chunk.length
        if (size > maxBytes) stop('output', `${program} 출력이 너무 길어요.`)
      })
      return () => Buffer.concat(chunks).toString('utf8')
    }
    const stdout = collect(child.stdout)
    const stderr = collect(child.stderr)
    const abort = () => stop('aborted', `${program} 실행을 취소했어요.`)
    let timer = setTimeout(() => stop('timeout', `${program} 실행이 제한 시간 안에 끝나지 않았어요.`), timeoutMs)
    signal?.addEventListener('abort', abort)
    if (signal?.aborted) abort()

    child.once('exit', () => {
      clearTimeout(timer)
      const closePipes = () => {
        child.stdout?.destroy()
        child.stderr?.destroy()
      }
      // After one more read: a blocked event loop runs its timers first.
      timer = setTimeout(() => setImmediate(closePipes), PIPE_WAIT_MS)
    })
    child.once('close', (code, endedBy) => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', abort)
      if (code === null) failure ??= { reason: 'signal', message: `${program} 실행이 ${endedBy} 신호로 끝났어요.` }
      resolve({ code: failure ? null : code, stdout: stdout(), stderr: stderr(), ...(failure && { failure }) })
    })
  }).catch(notStarted)
}

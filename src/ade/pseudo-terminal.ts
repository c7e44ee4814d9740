import { chmodSync, existsSync, statSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { childProcesses } from '../base/child-processes.js'
import type { SpawnTerminal } from './terminal-session.js'

const require = createRequire(import.meta.url)

/** Some package managers unpack the library's helper program without its execute permission; no shell starts then. */
export function ensureSpawnHelper({
  platform = process.platform,
  arch = process.arch,
  resolve = require.resolve,
}: {
  platform?: string
  arch?: string
  resolve?(name: string): string
} = {}): boolean {
  if (platform === 'win32') return true
  try {
    const system = `${platform}-${arch}`
    const entry = resolve(`@lydell/node-pty-${system}`).replace('app.asar/', 'app.asar.unpacked/')
    const helper = join(dirname(entry), '..', 'prebuilds', system, 'spawn-helper')
    const { mode } = statSync(helper)
    if ((mode & 0o111) !== 0o111) chmodSync(helper, mode | 0o755)
    return true
  } catch {
    // Only macOS has one.
    return false
  }
}

/** Starts a program behind a real pseudo-terminal. The native library is loaded by the first call. */
export const spawnPseudoTerminal: SpawnTerminal = (file, args, options) => {
  // The library would start anyway, and exit with code 1.
  if (!existsSync(options.cwd)) throw new Error(`폴더를 찾지 못했어요: ${options.cwd}`)
  ensureSpawnHelper()
  const library: typeof import('@lydell/node-pty') = require('@lydell/node-pty')
  const child = library.spawn(file, args, options)
  const exited = new Promise<void>((resolve) => child.onExit(() => resolve()))
  // On Windows the library ends all processes of its console itself, and has no process id yet.
  const endFamily = process.platform === 'win32' ? null : childProcesses.adopt(child, exited)
  return {
    onData: child.onData,
    onExit: child.onExit,
    write: (text) => child.write(text),
    resize: (cols, rows) => child.resize(cols, rows),
    pause: () => child.pause(),
    resume: () => child.resume(),
    kill() {
      // First, while the shell's jobs can still be identified by their parent. The shell exits on the signal that
      // `kill` sends.
      void endFamily?.()
      child.kill()
    },
  }
}

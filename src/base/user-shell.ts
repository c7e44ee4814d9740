import { existsSync } from 'node:fs'
import { userInfo } from 'node:os'

const { PATH } = process.env

function accountShell() {
  try {
    return userInfo().shell
  } catch {
    // The system doesn't know the user, as in some containers.
    return null
  }
}

/** The shell of the user's terminal. Not on Windows. */
export function userShell(env: NodeJS.ProcessEnv = process.env, platform: string = process.platform): string {
  const fallback = platform === 'darwin' || existsSync('/bin/zsh') ? '/bin/zsh' : '/bin/sh'
  // The variable outlives a shell that the user has removed.
  return [env.SHELL, accountShell()].find((file) => file && existsSync(file)) ?? fallback
}

/**
 * For a shell that reads the user's profile. It begins with the search path that the app was started with: profiles add
 * folders to the front, but some do so only when they aren't there yet.
 */
export const profileEnvironment = (): NodeJS.ProcessEnv =>
  process.platform === 'win32' ? process.env : { ...process.env, PATH }

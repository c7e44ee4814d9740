import type { RecoveryStep } from './tab-driver.js'

/** An error that the command host turns into an outcome. Its message is a Korean sentence for the agent or the user. */
export interface BrowserError extends Error {
  code: string
  /** A change may have happened: the outcome is "unknown". */
  uncertain?: true
  /** What a failed click tried. */
  recovery?: RecoveryStep[]
}

export const browserError = (code: string, message: string): BrowserError => Object.assign(new Error(message), { code })

/** Only snake-case codes count: the system and the shell set codes of their own on errors ("ENOENT", "ERR_ABORTED"). */
export const isBrowserError = (error: unknown): error is BrowserError =>
  error instanceof Error && 'code' in error && typeof error.code === 'string' && /^[a-z][a-z0-9_]*$/.test(error.code)

export const errorCode = (error: unknown) => (isBrowserError(error) ? error.code : undefined)

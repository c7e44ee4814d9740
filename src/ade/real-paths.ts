import { lstatSync, realpathSync, statSync } from 'node:fs'
import { isAbsolute, resolve } from 'node:path'
import { comparablePath } from '../base/path-containment.js'

const isWindows = process.platform === 'win32'

/** The native call expands Windows' short names to the long ones that git prints. */
export const realPath = (path: string) => (isWindows ? realpathSync.native(path) : realpathSync(path))

export const isAbsolutePath = (path: unknown): path is string => typeof path === 'string' && isAbsolute(path)

export function samePath(one: string, other: string) {
  const [a, b] = [comparablePath(resolve(one)), comparablePath(resolve(other))]
  return isWindows ? a.toLowerCase() === b.toLowerCase() : a === b
}

/** Doesn't follow links: a broken one exists, too. */
export const pathExists = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined

/** True for a folder whose path contains no link. Throws when it can't be read. */
export const isPlainFolder = (path: string) => lstatSync(path).isDirectory() && samePath(realPath(path), path)

/** Runs a step. An error gets `message`, which is for the user; the details are in its `cause`. */
export function orFail<Value>(message: string, step: () => Value): Value {
  try {
    return step()
  } catch (cause) {
    throw new Error(message, { cause })
  }
}

export function requirePlainFolder(path: string, message: string, whenMissing = message) {
  if (!orFail(whenMissing, () => isPlainFolder(path))) throw new Error(message)
}

export const directoryRealPath = (path: unknown, message: string) =>
  orFail(message, () => {
    if (!isAbsolutePath(path)) throw new Error('invalid directory')
    const real = realPath(path)
    if (!statSync(real).isDirectory()) throw new Error('not a directory')
    return real
  })

import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** What people and agents have changed in a shop. Everything else is worked out anew with each start. */
export interface Kept {
  read<Value>(name: string, otherwise: Value): Value
  write(name: string, value: unknown): void
}

/** For tests: every start begins with an untouched shop. */
export const keepNothing: Kept = { read: (_name, otherwise) => otherwise, write() {} }

/** Keeps each shop's changes in files of their own. */
export const keepIn =
  (folder: string) =>
  (shopId: string): Kept => {
    const pathOf = (name: string) => join(folder, `${shopId}-${name}.json`)
    return {
      read(name, otherwise) {
        try {
          return JSON.parse(readFileSync(pathOf(name), 'utf8'))
        } catch {
          return otherwise
        }
      },
      write(name, value) {
        mkdirSync(folder, { recursive: true, mode: 0o700 })
        // A half-written file would lose everything that was kept before.
        writeFileSync(`${pathOf(name)}.new`, JSON.stringify(value), { mode: 0o600 })
        renameSync(`${pathOf(name)}.new`, pathOf(name))
      },
    }
  }

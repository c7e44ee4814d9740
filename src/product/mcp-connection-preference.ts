/*
 * Keeps one flag in a JSON file under the user data folder, so that a disconnect outlasts a
 * restart.
 */
import { join } from 'node:path'
import { readJsonFile, writeFileAtomically } from '../base/atomic-file.js'

/** Stores that the user has disconnected the shop's tools. */
export function makeMcpConnectionPreference(userDataDir: string) {
  const path = join(userDataDir, 'mcp-connection.json')
  return {
    isDisabled() {
      // An unreadable file, or a value other than true, counts as not disconnected.
      const file = readJsonFile(path)
      return file.state === 'read' && (file.value as { disabled?: unknown } | null)?.disabled === true
    },
    setDisabled: (disabled: boolean) => writeFileAtomically(path, `${JSON.stringify({ disabled })}\n`),
  }
}

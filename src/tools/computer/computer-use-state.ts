import { join } from 'node:path'
import { readJsonFile, writeFileAtomically } from '../../base/atomic-file.js'
import { fieldsOf } from '../../shared/read-value.js'

/** The app-wide switch of the computer tools. Nothing is cached, so a change applies from the next tool call on. */
export function makeComputerUseState(userDataDir: string) {
  const path = join(userDataDir, 'computer-use.json')

  function read() {
    const file = readJsonFile(path)
    return file.state === 'read' ? fieldsOf(file.value) : {}
  }

  return {
    read,
    isEnabled: () => read().enabled === true,
    setEnabled(value: unknown) {
      const record = { ...read(), enabled: value === true, changedAt: new Date().toISOString() }
      writeFileAtomically(path, `${JSON.stringify(record)}\n`)
    },
  }
}

import { writeFileSync } from 'node:fs'
import { childProcesses } from '../base/child-processes.js'
import { messageOf } from '../shared/message-of.js'

/** Reads `--name value` pairs; the last of a repeated option counts. */
export function readOptions<Name extends string>(values: readonly string[], names: readonly Name[]) {
  const options: Partial<Record<Name, string>> = {}
  for (let index = 0; index < values.length; index += 2) {
    const name = names.find((known) => `--${known}` === values[index])
    if (!name) throw new Error(`알 수 없는 인자: ${values[index]}`)
    // The default would take its place, and run another agent than was meant.
    if (index + 1 === values.length) throw new Error(`--${name} 뒤에 값이 없어요.`)
    options[name] = values[index + 1]
  }
  return options
}

export const writeReport = (path: string, report: object) =>
  writeFileSync(path, `${JSON.stringify(report, null, 2)}\n`, { mode: 0o600 })

/** Runs a program's `main` with the command line, and ends the process with its exit code. */
export async function runCommand(failurePrefix: string, main: (values: string[]) => Promise<number> | number) {
  try {
    process.exitCode = await main(process.argv.slice(2))
  } catch (error) {
    console.error(`${failurePrefix}${messageOf(error)}`)
    process.exitCode = 1
  }
  await childProcesses.endAll()
  process.stdout.write('', () => process.exit())
}

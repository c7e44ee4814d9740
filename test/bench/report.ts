export interface Row {
  what: string
  ours: number
  /** The same without the app, taken in the same run. */
  beside?: number
  unit: string
  /** Missing for what is measured only to compare. */
  aim?: string
  met?: boolean
}

/** The times of the faster of two common browser tool servers for a first snapshot of a table, by its rows. */
export const SNAPSHOT_MS = { 20: 36, 200: 147, 1000: 666 }

const digits = (value: number) => value.toFixed(value < 10 ? 2 : value < 100 ? 1 : 0)

/** Prints what was measured, one line each. */
export function report(title: string, rows: readonly Row[]) {
  const cells = rows.map(({ what, ours, beside, unit, aim, met }) => [
    met === undefined ? '' : met ? 'ok  ' : 'MISS',
    what,
    `${digits(ours)} ${unit}`,
    beside === undefined ? '' : `${digits(beside)} ${unit}`,
    beside ? digits(ours / beside) : '',
    aim ?? '',
  ])
  const table = [['', title, 'app', 'beside', 'ratio', 'aim'], ...cells]
  const widths = table[0]!.map((_, column) => Math.max(...table.map((row) => row[column]!.length)))
  const lines = table.map((row) =>
    row
      .map((cell, column) => cell.padEnd(widths[column]!))
      .join('  ')
      .trimEnd(),
  )
  process.stdout.write(`\n${lines.join('\n')}\n`)
}

export function median(values: readonly number[]) {
  return values.toSorted((a, b) => a - b)[values.length >> 1]!
}

/** The tenth percentile. Longer times depend more on the computer's other work than on the app's. */
export function calm(values: readonly number[]) {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 10)]!
}

import { appendFileSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { isRunning } from '../base/is-running.js'
import { fieldsOf, parseJson } from '../shared/read-value.js'
import type { LedgerCall, LedgerTurn, TurnBegin } from './ledger-turn.js'

/** Lines of JSON: the turn's begin, then pieces of its answer and its calls. The last line of a call counts. */
type Line = string | LedgerCall

/** Stores the running turn of a conversation, for the case that the app is killed before the turn ends. */
export function createOpenTurnFile(path: string) {
  const remove = () => rmSync(path, { force: true })

  return {
    begin: (turn: TurnBegin) =>
      writeFileSync(path, `${JSON.stringify({ ...turn, pid: process.pid })}\n`, { mode: 0o600 }),
    add: (line: Line) => appendFileSync(path, `${JSON.stringify(line)}\n`, { mode: 0o600 }),
    remove,

    /** The turn that was cut off; null when there is none, or while another running copy of the app works on it. */
    recover(): LedgerTurn | null {
      let text: string
      try {
        text = readFileSync(path, 'utf8')
      } catch {
        return null
      }
      const [first, ...lines] = text.split('\n').map(parseJson)
      const { pid, ...begin } = fieldsOf(first)
      if (typeof pid !== 'number' || typeof begin.turnId !== 'string') return null
      if (pid !== process.pid && isRunning(pid)) return null
      const calls = lines.filter((line) => typeof fieldsOf(line).id === 'string') as LedgerCall[]
      return {
        ...(begin as unknown as TurnBegin),
        answer: lines.filter((line) => typeof line === 'string').join(''),
        stopReason: 'interrupted',
        endedAt: Math.round(statSync(path).mtimeMs),
        calls: [...new Map(calls.map((call) => [call.id, call])).values()],
      }
    },
  }
}

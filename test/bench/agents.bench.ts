import { afterAll, expect, it, vi } from 'vitest'
import { createAgentSession } from '../../src/drivers/create-agent-session.js'
import { type ExecutableVendor, resolveVendorBinary } from '../../src/sessions/executables/vendor-binary.js'
import { claude } from '../agents/claude.js'
import { codex } from '../agents/codex.js'
import { type AgentColumn, startAgentRig } from '../agents/harness.js'
import { opencode } from '../agents/opencode.js'
import { startBareAgent } from './bare-agents.js'
import { calm, type Row, report } from './report.js'

const TURNS = 40
const PIECES = 10_000
const MEMORY_TURNS = 200

vi.setConfig({ testTimeout: 600_000, hookTimeout: 60_000 })
const rows: Row[] = []
afterAll(() => report('agents through the session layer, beside the bare program', rows))

/** Times a turn: until the first text, and until its end. */
function createStopwatch() {
  let started = 0
  let first = 0
  return {
    onText() {
      first ||= performance.now() - started
    },
    async time(turn: () => Promise<unknown>) {
      started = performance.now()
      first = 0
      await turn()
      return { first, end: performance.now() - started }
    },
  }
}

async function openBoth(column: AgentColumn) {
  const rig = await startAgentRig(column)
  const options = column.options(rig.homes)
  const ours = createStopwatch()
  const beside = createStopwatch()
  const session = createAgentSession({
    vendor: column.vendor,
    cwd: rig.folder,
    mcpServers: [],
    decidePermission: () => null,
    ...options,
    onUpdate: ({ update }) => update.sessionUpdate === 'agent_message_chunk' && ours.onText(),
  })
  await session.start()
  const program = resolveVendorBinary(column.vendor as ExecutableVendor, {
    forceBundled: true,
    binPath: options.binPath,
  })
  const bare = await startBareAgent[column.vendor]!({
    program: program.ok ? program.command : '',
    cwd: rig.folder,
    env: options.env as Record<string, string>,
    onText: beside.onText,
  })
  return {
    rig,
    session,
    ours: (text: string) => ours.time(() => session.prompt(text)),
    beside: (text: string) => beside.time(() => bare.prompt(text)),
    async close() {
      bare.close()
      session.dispose()
      await rig.close()
    },
  }
}

it.each([claude, codex, opencode])('$vendor', async (column) => {
  const { rig, session, ours, beside, close } = await openBoth(column)
  const taken = { ours: [] as { first: number; end: number }[], beside: [] as { first: number; end: number }[] }
  for (let turn = 0; turn < TURNS; turn++) {
    // Takes turns at going first, so that neither profits from a warm model.
    const steps = [
      async () => void taken.ours.push(await ours('안녕')),
      async () => void taken.beside.push(await beside('안녕')),
    ]
    for (const step of turn % 2 ? steps : steps.toReversed()) await step()
  }
  for (const [what, key] of [
    ['first text', 'first'],
    ['end of the turn', 'end'],
  ] as const) {
    const app = calm(taken.ours.map((one) => one[key]))
    const alone = calm(taken.beside.map((one) => one[key]))
    rows.push({
      what: `${column.vendor}: ${what}`,
      ours: app,
      beside: alone,
      unit: 'ms',
      aim: 'at most 10 ms or 3 % on top',
      met: app - alone <= Math.max(10, alone * 0.03),
    })
  }

  const usedBy = async (turn: typeof ours, pieces: number) => {
    let least = Number.POSITIVE_INFINITY
    for (let run = 0; run < 3; run++) {
      const before = process.cpuUsage()
      await turn(`조각 ${pieces}`)
      const { user, system } = process.cpuUsage(before)
      least = Math.min(least, (user + system) / pieces)
    }
    return least
  }
  /** The model and the reading of lines cost the same on both sides; what is left is the driver's. */
  const costOf = async (pieces: number) => Math.max(0, (await usedBy(ours, pieces)) - (await usedBy(beside, pieces)))
  await costOf(1_000)
  const short = await costOf(PIECES)
  const long = await costOf(PIECES * 4)
  rows.push({
    what: `${column.vendor}: one of ${PIECES} pieces`,
    ours: short,
    unit: 'µs',
    aim: 'below 50',
    met: short < 50,
  })
  rows.push({
    what: `${column.vendor}: one of ${PIECES * 4} pieces`,
    ours: long,
    unit: 'µs',
    aim: 'no growth',
    met: long < short * 1.5 + 5,
  })

  global.gc?.()
  const before = process.memoryUsage().heapUsed
  for (let turn = 0; turn < MEMORY_TURNS; turn++) await session.prompt('안녕')
  rig.model.requests.length = 0
  global.gc?.()
  const grown = (process.memoryUsage().heapUsed - before) / 2 ** 20
  rows.push({
    what: `${column.vendor}: heap after ${MEMORY_TURNS} turns`,
    ours: grown,
    unit: 'MiB',
    aim: 'flat',
    met: grown < 2,
  })
  await close()
  expect(rows.length).toBeGreaterThan(0)
})

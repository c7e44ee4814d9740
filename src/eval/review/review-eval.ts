/*
 * Has a reviewer judge recorded cases and appends one JSON line per case to a result file. That
 * file is also the progress record: the ids and vendors found in it are left out, so a repeated
 * run continues where the last one ended. A few workers draw the remaining cases from one shared
 * iterator, and each case gets its own temporary folder and session. A failed session or answer
 * becomes a recorded outcome instead of an exception, so the other cases still run.
 */
import { appendFileSync, existsSync, mkdtempSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { childProcesses } from '../../base/child-processes.js'
import { withTimeout } from '../../base/with-timeout.js'
import type { LedgerTurn } from '../../review/ledger-turn.js'
import { isReviewVendor, type ReviewVendor } from '../../review/review-policy.js'
import { buildReviewPrompt } from '../../review/review-prompt.js'
import { askForVerdicts } from '../../review/review-result.js'
import { openReviewSession } from '../../review/review-session.js'
import { fieldsOf, parseJson } from '../../shared/read-value.js'
import type { ReviewResult } from '../../shared/reviews.js'
import { maskMessage, optionOf, prepareVendorEnv } from './review-tools.js'

const DEFAULT_CONCURRENCY = 3
/**
 * Limits each single question to the reviewer; opening the session isn't covered by it.
 */
const MAX_CASE_MS = 240_000

interface ReviewCase {
  id: string
  label?: unknown
  turns: LedgerTurn[]
}

/**
 * A success has a result and a null error, a failure the reverse. A case without a usable login is
 * a failure that is also marked as skipped.
 */
interface Outcome {
  ok: boolean
  result: Omit<ReviewResult, 'ok'> | null
  error: string | null
  skipped?: true
}

export function parseArgs(values: readonly string[]) {
  const [dataset, vendor, out] = ['--dataset', '--vendor', '--out'].map((name) => optionOf(values, name))
  // Without the option this is 3. An empty value becomes 0 and a word becomes NaN, and the integer
  // check below rejects both, as it does 2.5.
  const concurrency = Number(optionOf(values, '--concurrency') ?? DEFAULT_CONCURRENCY)
  if (!dataset) throw new Error('--dataset <파일>이 필요해요.')
  if (!vendor) throw new Error('--vendor <claude|codex|opencode>가 필요해요.')
  if (!isReviewVendor(vendor)) throw new Error('--vendor는 지원 업체(claude|codex|opencode) 중 하나여야 해요.')
  if (!out) throw new Error('--out <jsonl 파일>이 필요해요.')
  if (!Number.isInteger(concurrency) || concurrency < 1)
    throw new Error('--concurrency(동시성)는 1 이상 정수여야 해요.')
  return { dataset, vendor, out, concurrency }
}

/**
 * The NUL keeps the two parts apart: without it, "a" with "bc" and "ab" with "c" would give the
 * same key.
 */
const outKey = (id: string, vendor: string) => `${id}\0${vendor}`

function readDoneKeys(results: string) {
  const keysOf = (line: string) => {
    // A crash can cut the last line off: its case runs again.
    const { id, vendor } = fieldsOf(parseJson(line))
    return typeof id === 'string' && typeof vendor === 'string' ? [outKey(id, vendor)] : []
  }
  // The outcome isn't looked at: a case recorded as failed or skipped is done, too, and runs again
  // only once its line is gone.
  return new Set(results.split('\n').flatMap(keysOf))
}

/** Throws at the first faulty case: run, it would count as finished, or would be asked again with every run. */
function readCases(file: string): (ReviewCase | null)[] {
  const list: unknown = JSON.parse(readFileSync(file, 'utf8'))
  const cases = Array.isArray(list) ? list : []
  for (const [index, one] of cases.entries()) {
    // A null entry is allowed here, and pendingCases drops it later.
    if (one === null) continue
    const { id, turns } = fieldsOf(one)
    if (typeof id !== 'string' || !id) throw new Error(`${index + 1}번째 사례에 id가 없어요.`)
    if (!Array.isArray(turns)) throw new Error(`사례 ${id}에 turns가 없어요.`)
  }
  return cases
}

const pendingCases = (cases: readonly (ReviewCase | null)[], done: Set<string>, vendor: string) =>
  cases.flatMap((one) => (one && !done.has(outKey(one.id, vendor)) ? [one] : []))

const failure = (error: string): Outcome => ({ ok: false, result: null, error })

/** The reviewer gets no tools: the turns are past, and nothing may reach a shop. */
async function runCase({ turns }: ReviewCase, vendor: ReviewVendor): Promise<Outcome> {
  const folder = childProcesses.makeTemporaryFolder(`wfd-review-eval-${vendor}-`)
  try {
    const prepared = prepareVendorEnv(vendor, folder.path)
    if (!prepared.ok) return { ...failure(prepared.reason), skipped: true }
    const prompt = buildReviewPrompt(turns)
    // The reviewer works in a new, empty folder beside the login home that prepareVendorEnv may
    // place in the same temporary folder.
    const cwd = mkdtempSync(join(folder.path, 'cwd-'))
    const session = await openReviewSession({ ...prepared.account, vendor, cwd, servers: [] })
    const ask = (text: string) =>
      withTimeout(session.ask(text), MAX_CASE_MS, `사례당 시간 상한(${MAX_CASE_MS}ms)을 넘겼어요.`)
    // The session closes whether or not the answer came, and before the outer finally removes the
    // folder it works in. The method is passed unbound, so it must not rely on `this`.
    const review = await askForVerdicts(ask, prompt).finally(session.dispose)
    if (!review.ok) return failure(maskMessage(review.error))
    return { ok: true, result: { summary: review.summary, claims: review.claims }, error: null }
  } catch (error) {
    return failure(maskMessage(error))
  } finally {
    folder.remove()
  }
}

async function run({ dataset, vendor, out, concurrency }: ReturnType<typeof parseArgs>) {
  const cases = readCases(dataset)
  const results = existsSync(out) ? readFileSync(out, 'utf8') : ''
  // An unwritable file fails before any paid request. The line break separates the next record from an incomplete line.
  appendFileSync(out, results && !results.endsWith('\n') ? '\n' : '')
  const pending = pendingCases(cases, readDoneKeys(results), vendor)
  const log = (text: string) => console.log(`[review-eval] ${vendor}${text}`)
  log(
    `: 전체 ${cases.length}건 · 이미 완료 ${cases.length - pending.length}건 · 남음 ${pending.length}건 · 동시성 ${concurrency}`,
  )

  let finished = 0
  // All workers loop over this one iterator, so no case is handed out twice and a slow case holds
  // up only its own worker.
  const waiting = pending.values()
  async function work() {
    for (const one of waiting) {
      const started = Date.now()
      const outcome = await runCase(one, vendor)
      const ms = Date.now() - started
      // One synchronous write per record keeps lines of parallel workers from mixing. The label
      // falls back to null because JSON.stringify would drop an undefined field.
      appendFileSync(out, `${JSON.stringify({ id: one.id, vendor, label: one.label ?? null, ...outcome, ms })}\n`)
      finished += 1
      const verdicts = outcome.result?.claims.map(({ verdict }) => verdict).join(',') ?? `error: ${outcome.error}`
      log(` ${finished}/${pending.length} ${one.id} ok=${outcome.ok} [${verdicts}] (${ms}ms)`)
    }
  }
  // The slice only sets the number of workers, and its elements are ignored: 2 pending cases at
  // concurrency 3 start 2 workers, and none start for an empty list.
  await Promise.all(pending.slice(0, concurrency).map(work))
  log(` 끝: 새로 ${finished}건 기록 → ${out}`)
}

/** Writes a reviewer's verdicts on recorded cases with their labels, one line a case. Resolves with the exit status. */
export async function runReviewEval(values: readonly string[]): Promise<number> {
  try {
    await run(parseArgs(values))
    // Failed cases don't change the status; only an error that ends the whole run gives 1.
    return 0
  } catch (error) {
    console.error(`[review-eval] 실행 실패: ${maskMessage(error)}`)
    return 1
  } finally {
    await childProcesses.endAll()
  }
}

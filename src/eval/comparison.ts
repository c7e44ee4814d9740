/*
 * Compares two evaluation reports question by question and words the result for the console.
 * Reports are checked first, by readReport or validateReport, because compareReports relies on
 * unique ids and boolean results. It joins the cases by id, gives each a status and counts the
 * statuses. When the candidate can't be read, brokenCandidateComparison yields the same shape with
 * an error, so summaryLines handles both.
 */
import { readFileSync } from 'node:fs'
import { messageOf } from '../shared/message-of.js'
import { fieldsOf, isRecord, listOf, textOr } from '../shared/read-value.js'

/** What is read of a case. Answers and tool calls never enter a comparison. */
interface ComparedCase {
  id: string
  passed: boolean
  durationMs?: unknown
  stopReason?: unknown
  tools?: unknown
  errors?: unknown
}
interface ComparedReport {
  vendor?: unknown
  startedAt?: unknown
  cases: ComparedCase[]
}

export function validateReport(report: unknown, label: string): ComparedReport {
  // The texts begin with a Korean particle, which attaches to the word before it, hence no space.
  const fault = (text: string) => new Error(`${label} 리포트${text}`)
  if (!isRecord(report)) throw fault('가 JSON 객체가 아니에요.')
  const { cases, summary } = report
  if (!Array.isArray(cases)) throw fault('에 cases 배열이 없어요.')
  if (cases.length === 0) throw fault('의 cases 배열이 비어 있어요.')
  const seen = new Set<string>()
  for (const one of cases) {
    if (!isRecord(one)) throw fault('의 case 가 객체가 아니에요.')
    if (typeof one.id !== 'string' || !one.id.trim()) throw fault('에 id 없는 case 가 있어요.')
    if (typeof one.passed !== 'boolean') throw fault(`의 ${one.id} case 에 passed(boolean) 가 없어요.`)
    // Ids must be unique because compareReports keys a Map by them, where a later case would
    // silently replace an earlier one.
    if (seen.has(one.id)) throw fault(`에 중복된 질문 id 가 있어요: ${one.id}`)
    seen.add(one.id)
  }
  const { total, passed, failed } = fieldsOf(summary)
  const count = cases.filter((one) => one.passed).length
  // With five cases of which three passed, only total 5, passed 3 and failed 2 are accepted.
  // Absent fields fail, too.
  if (total !== cases.length || passed !== count || failed !== cases.length - count) {
    throw fault('의 summary가 cases와 일치하지 않아요.')
  }
  return { ...report, cases }
}

export function readReport(file: string, label: string): ComparedReport {
  let report: unknown
  try {
    report = JSON.parse(readFileSync(file, 'utf8'))
  } catch (error) {
    throw new Error(
      `${label} 리포트${error instanceof SyntaxError ? '가 JSON 이 아니에요' : '를 읽을 수 없어요'}: ${file}`,
    )
  }
  // Outside the try, so that its more exact messages aren't replaced by the one for unreadable
  // files.
  return validateReport(report, label)
}

const originOf = ({ vendor, startedAt }: ComparedReport) => ({
  vendor: textOr(vendor, null),
  startedAt: textOr(startedAt, null),
})

/**
 * One direction only, and each name once: ['a', 'a', 'b'] against ['b'] gives ['a'].
 */
const toolsOnlyIn = (one: ComparedCase, other: ComparedCase) =>
  [...new Set(listOf(one.tools))].filter(
    (name): name is string => typeof name === 'string' && !listOf(other.tools).includes(name),
  )

function statusOf(before?: ComparedCase, after?: ComparedCase) {
  // At least one side must be given; with neither, the result would be 'added'.
  if (!before || !after) return before ? 'missing' : 'added'
  if (before.passed === after.passed) return after.passed ? 'unchanged_pass' : 'unchanged_fail'
  return after.passed ? 'recovered' : 'regression'
}

function changesOf(before: ComparedCase, after: ComparedCase) {
  // An absent or unreadable duration counts as 0, which leaves the percentage below null.
  const duration = Number(before.durationMs) || 0
  const delta = (Number(after.durationMs) || 0) - duration
  // An empty reason is treated as none, so the two don't count as a change.
  const [from, to] = [textOr(before.stopReason, null) || null, textOr(after.stopReason, null) || null]
  // The percentage has one decimal: from 3_000 to 3_100 ms is 33.3 rounded to 33, then 3.3. The
  // final `|| 0` turns a rounded -0 into 0.
  return {
    durationDeltaMs: delta,
    durationChangePercent: duration > 0 ? Math.round((delta / duration) * 1_000) / 10 || 0 : null,
    stopReasonChanged: from === to ? null : { from, to },
    toolsAdded: toolsOnlyIn(after, before),
    toolsRemoved: toolsOnlyIn(before, after),
    errorCountDelta: listOf(after.errors).length - listOf(before.errors).length,
  }
}
/**
 * For a question in just one report. Null means that there is nothing to compare, unlike 0. The
 * arrays are shared by all such cases, so they must not be changed in place.
 */
const NO_CHANGES = {
  durationDeltaMs: null,
  durationChangePercent: null,
  stopReasonChanged: null,
  toolsAdded: [],
  toolsRemoved: [],
  errorCountDelta: null,
}

/** Joins two reports by question. A question that is missing counts as a regression; a slower one doesn't. */
export function compareReports(baseline: ComparedReport, candidate: ComparedReport) {
  const [before, after] = [baseline, candidate].map(({ cases }) => new Map(cases.map((one) => [one.id, one])))
  // Keeps the baseline's order, followed by the questions that only the candidate has.
  const cases = [...new Set([...before!.keys(), ...after!.keys()])].map((id) => {
    const [old, next] = [before!.get(id), after!.get(id)]
    return {
      id,
      status: statusOf(old, next),
      baselinePassed: old?.passed ?? null,
      candidatePassed: next?.passed ?? null,
      ...(old && next ? changesOf(old, next) : NO_CHANGES),
    }
  })
  const count = (wanted: string) => cases.filter(({ status }) => status === wanted).length
  const counts = {
    regressions: count('regression'),
    recovered: count('recovered'),
    missing: count('missing'),
    added: count('added'),
  }
  const summary = { total: cases.length, ...counts, hasRegression: counts.regressions + counts.missing > 0 }
  return { baseline: originOf(baseline), candidate: originOf(candidate), summary, cases }
}

export function brokenCandidateComparison(baseline: ComparedReport, reason: unknown) {
  // Without candidate cases every baseline question is 'missing', so a checked baseline, which has
  // at least one, gives hasRegression true.
  const { summary, cases } = compareReports(baseline, { cases: [] })
  const error = `candidate 리포트를 비교할 수 없어요: ${messageOf(reason)}`
  return { baseline: originOf(baseline), candidate: null, error, summary, cases }
}

export type EvalComparison = ReturnType<typeof compareReports> | ReturnType<typeof brokenCandidateComparison>

/** The lines for the console. */
export function summaryLines(comparison: EvalComparison): string[] {
  const { regressions, recovered, missing, added } = comparison.summary
  const lines = [`평가 비교: 회귀 ${regressions} / 복구 ${recovered} / 누락 ${missing} / 추가 ${added}`]
  if ('error' in comparison) lines.push(comparison.error)
  // Cases with an unchanged result are left out, even when their duration or tools differ.
  for (const one of comparison.cases.filter(({ status }) => !status.startsWith('unchanged'))) {
    const { durationDeltaMs: delta, durationChangePercent: percent, stopReasonChanged: reason } = one
    lines.push(
      `${one.status.toUpperCase()} ${one.id}`,
      ...one.toolsRemoved.map((name) => `  도구 제거: ${name}`),
      ...one.toolsAdded.map((name) => `  도구 추가: ${name}`),
    )
    if (reason) lines.push(`  종료 사유: ${reason.from} → ${reason.to}`)
    // Missing and added questions have no duration to print.
    if (delta === null) continue
    // A negative number brings its own sign. From 2_000 to 2_500 ms prints as `+500ms (+25%)`.
    const sign = delta > 0 ? '+' : ''
    lines.push(`  실행 시간: ${sign}${Math.round(delta)}ms${percent === null ? '' : ` (${sign}${percent}%)`}`)
  }
  return lines
}

/*
 * Checks the JSON of a video card block against tables of rules and yields a typed spec, or null.
 * Small rule makers build type guards, the tables combine them by field, and the spec types are
 * derived from those tables, so a rule and its type change together. Parsing first shortens titles
 * and drops empty scene texts, then validates. Merging a job with its table entry reuses the same
 * field rules, so drawing code can rely on the ranges in both cases.
 */
import { firstUnits } from '../../../shared/cut-text.js'
import { isRecord, parseJson } from '../../../shared/read-value.js'

const MAX_TITLE = 40
const MAX_SUMMARY = 120
const MAX_SCENES = 12
const MAX_SCENE_TEXT = 200
const MAX_DURATION = 120

type Rule<Value> = (value: unknown) => value is Value
type Fields = Record<string, Rule<unknown>>
/**
 * Derives the type of the accepted values from a table of rules. A changed rule therefore shows up
 * as a type error wherever the field is used differently.
 */
type Checked<Rules extends Fields> = { [Key in keyof Rules]: Rules[Key] extends Rule<infer Value> ? Value : never }

/**
 * Lengths count UTF-16 units, so most emoji take two.
 */
const text =
  (min = 0, max = Number.POSITIVE_INFINITY) =>
  (value: unknown): value is string =>
    typeof value === 'string' && value.length >= min && value.length <= max
/**
 * NaN fails both comparisons and Infinity exceeds the default maximum, so neither passes. Strings
 * of digits are refused, not converted.
 */
const number =
  (min = 0, max = Number.MAX_VALUE) =>
  (value: unknown): value is number =>
    typeof value === 'number' && value >= min && value <= max
const integer =
  (min = 0, max = Number.MAX_SAFE_INTEGER) =>
  (value: unknown): value is number =>
    Number.isInteger(value) && number(min, max)(value)
const oneOf =
  <const Value>(...values: Value[]) =>
  (value: unknown): value is Value =>
    values.some((allowed) => allowed === value)
/** May be missing or null. */
const optional =
  <Value>(rule: Rule<Value>) =>
  (value: unknown): value is Value | null | undefined =>
    value === undefined || value === null || rule(value)
/** May be missing, but not null. */
const omittable =
  <Value>(rule: Rule<Value>) =>
  (value: unknown): value is Value | undefined =>
    value === undefined || rule(value)
const list =
  <Value>(rule: Rule<Value>, max: number) =>
  (value: unknown): value is Value[] =>
    Array.isArray(value) && value.length <= max && value.every(rule)
/**
 * Fields without a rule are ignored. A missing field reaches its rule as undefined, so just the
 * optional and omittable ones may be left out.
 */
const record =
  <Rules extends Fields>(rules: Rules) =>
  (value: unknown): value is Checked<Rules> =>
    isRecord(value) && Object.entries(rules).every(([key, rule]) => rule(value[key]))

const title = text(1, MAX_TITLE)
const note = optional(text())
const amount = integer()
const flag = oneOf(true, false)
const address = (value: unknown): value is string => typeof value === 'string' && value.startsWith('https://')

const AMOUNTS = {
  quoteWon: optional(amount),
  imageSpentWon: optional(amount),
  balanceWon: optional(amount),
  chargedWon: optional(amount),
}

const STYLE = {
  ...AMOUNTS,
  view: oneOf('style'),
  name: title,
  summary: text(1, MAX_SUMMARY),
  styleId: optional(integer(1)),
  detail: note,
  referenceCount: optional(number()),
  subStyles: optional(list(record({ name: title, note, refs: optional(integer()) }), 6)),
  criteria: optional(list(title, 20)),
  criteriaTotal: optional(integer()),
  unknowns: optional(list(text(1), 5)),
}

const SCENE = {
  startS: number(),
  endS: number(),
  title,
  note,
  badge: note,
  image: optional(address),
  text: optional(text(1, MAX_SCENE_TEXT)),
}

const TIMELINE = {
  ...AMOUNTS,
  view: oneOf('timeline'),
  durationS: number(1, MAX_DURATION),
  title: optional(title),
  styleName: note,
  aspectRatio: note,
  scenes: list(record(SCENE), MAX_SCENES),
  criteria: optional(record({ matched: integer(), total: integer(), note })),
}

/** A job's state, validated by the same rules in a block and in the job table. */
const JOB_FIELDS = {
  status: oneOf('QUEUED', 'RUNNING', 'DONE', 'FAILED'),
  quoteWon: omittable(amount),
  chargedWon: optional(amount),
  videoUrl: optional(address),
  textVideoUrl: optional(address),
  elapsedS: omittable(number()),
  error: note,
  version: optional(integer(1, 9999)),
}

/** Further fields that the job table may override. */
const JOB_FACTS = {
  title,
  model: title,
  durationS: number(),
  resolution: title,
  aspectRatio: title,
  generateAudio: flag,
  referenceImageCount: integer(),
}

/**
 * The order of the spreads matters: the quoteWon of JOB_FIELDS replaces the one of AMOUNTS, so a
 * job may omit its quote but not set it to null.
 */
const JOB = {
  ...AMOUNTS,
  ...JOB_FIELDS,
  view: oneOf('job'),
  jobId: integer(1),
  title: optional(title),
  expectedS: optional(number()),
  model: note,
  resolution: note,
  aspectRatio: note,
  durationS: optional(number()),
  generateAudio: optional(flag),
  referenceImageCount: optional(integer()),
  scenes: optional(list(address, MAX_SCENES)),
  criteria: optional(list(record({ state: oneOf('ok', 'check', 'off'), label: title, note }), 20)),
}

export type StyleSpec = Checked<typeof STYLE>
export type TimelineSpec = Checked<typeof TIMELINE>
export type JobSpec = Checked<typeof JOB>
export type VideoCardSpec = StyleSpec | TimelineSpec | JobSpec

/**
 * Shortens to 39 units plus the ellipsis, which is exactly the limit of 40. Values that are not
 * strings pass through unchanged for the rules to refuse.
 */
function clip(value: unknown) {
  if (typeof value !== 'string' || value.length <= MAX_TITLE) return value
  return `${firstUnits(value, MAX_TITLE - 1)}…`
}

function isOrdered({ scenes, durationS, criteria }: TimelineSpec) {
  // Starts must strictly increase, but a scene may begin before the previous one ends. The -1 lets
  // the first scene start at 0. With a duration of 15, a scene from 0 to 16 fails.
  const fits = scenes.every(
    ({ startS, endS }, index) => startS < endS && endS <= durationS && startS > (scenes[index - 1]?.startS ?? -1),
  )
  return scenes.length > 0 && fits && (!criteria || criteria.matched <= criteria.total)
}

/** Parses a block's text. Returns null when it breaks any rule, or has not fully arrived. */
export function parse(source: string): VideoCardSpec | null {
  const block = parseJson(source)
  if (!isRecord(block)) return null
  // Long titles and names are shortened before validation, since the rules would otherwise refuse
  // the whole block. A summary gets no such help: 121 characters turn the block down.
  for (const key of ['title', 'name']) if (key in block) block[key] = clip(block[key])
  for (const scene of Array.isArray(block.scenes) ? block.scenes.filter(isRecord) : []) {
    scene.title = clip(scene.title)
    // The rule for a scene's text accepts a missing value but not an empty one.
    if (scene.text === '') delete scene.text
  }
  return [block].find(isValid) ?? null
}

const isValid = (block: unknown): block is VideoCardSpec =>
  record(STYLE)(block) || record(JOB)(block) || (record(TIMELINE)(block) && isOrdered(block))

/** Merges a job's block with the latest values that the shop's tools have reported for it. */
export function withLatest(job: JobSpec, jobs: unknown): JobSpec {
  const entry = isRecord(jobs) ? jobs[job.jobId] : null
  if (!isRecord(entry)) return job
  // Each field is judged alone, so one bad value does not discard the rest of the entry. With
  // chargedWon -5 in the entry and 100 in the block, 100 stays. A null does override where the
  // rule permits it. The jobId is in neither table and so comes from the block.
  const latest = Object.entries({ ...JOB_FIELDS, ...JOB_FACTS }).flatMap(([key, rule]) => {
    const value = key === 'title' ? clip(entry[key]) : entry[key]
    return value !== undefined && rule(value) ? [[key, value]] : []
  })
  return { ...job, ...Object.fromEntries(latest) }
}

/*
 * Reduces the cases of a run to shares from 0 to 1 for three roles and one composite. scoreReport
 * pairs cases with questions by id, sorts them by the question's kind, and merges in what
 * scoreCase derives from the tool calls. The parts then meet in weighted, first within a role and
 * then across roles. Null travels through all of this as "not measured" and must not be turned
 * into 0, which would count as a failure.
 */
import { SCREEN_SERVER, SHOP_SERVER } from '../shared/transcript/tool-titles.js'
import type { EvalCoverage, EvalQuestion } from './eval-questions.js'
import type { ToolIdentity } from './tool-calls.js'

/**
 * The three add up to 1. If a run has no eye score, head counts for 0.4 / 0.75, about 0.53, and
 * hand for about 0.47.
 */
export const WEIGHTS = { head: 0.4, hand: 0.35, eye: 0.25 }
/**
 * Compared with the average bytes per result call of a case, not with the total; exactly 16384
 * still counts as light.
 */
export const EYE_LIGHT_BYTES = 16_384
export const EYE_FAST_MS = 2_000

const AGENT_SERVERS = [SHOP_SERVER, SCREEN_SERVER]
const HEAD_TOOLS = [
  'get_wrenfield_guide',
  'get_kakao_message_type_guide',
  'get_crm_campaign_capabilities',
  'form_manifest',
]
const EYE_TOOLS = [
  'screen_snapshot',
  'screen_data_read',
  'screen_screenshot',
  'screen_highlight',
  'form_read',
  'wrenfield_result_rows',
  'wrenfield_result_query',
]
const HAND_SCREEN_TOOLS = [
  'screen_click',
  'screen_type',
  'screen_select',
  'screen_press',
  'screen_scroll',
  'screen_navigate',
  'screen_click_at',
  'screen_batch',
  'form_set_field',
  'form_set_fields',
  'form_invoke',
]

/** From 0 to 1; null when there was nothing to measure. */
type Score = number | null

interface EvalScores {
  head: { routing: Score; efficiency: Score; coverage: Score; score: Score }
  hand: { coverage: Score; accuracy: Score; score: Score }
  eye: { accuracy: Score; lightness: Score; speed: Score; score: Score }
  composite: Score
  weights: typeof WEIGHTS
}

export interface ScoredCase {
  id: string
  passed: boolean
  toolCalls?: readonly (ToolIdentity & { input?: { path?: string } })[]
  resultBytes?: number
  resultCalls?: number
  toolDurations?: readonly number[]
}

/**
 * The order decides: a name ending in "_guide" is head on either server before the other lists are
 * consulted. A tool in no list is 'hand-mcp' on the shop server and has no role on the screen
 * server.
 */
export function toolRole({ server, name }: ToolIdentity) {
  if (!name || !AGENT_SERVERS.includes(server)) return null
  if (HEAD_TOOLS.includes(name) || name.endsWith('_guide')) return 'head'
  if (EYE_TOOLS.includes(name)) return 'eye'
  if (HAND_SCREEN_TOOLS.includes(name)) return 'hand-screen'
  return server === SHOP_SERVER ? 'hand-mcp' : null
}

/** What was not measured is left out, and the other weights count as the whole. */
function weighted(...pairs: [value: Score, weight: number][]): Score {
  // Number.isFinite drops NaN as well as null, so one bad value cannot spoil the sum.
  const known = pairs.filter((pair): pair is [number, number] => Number.isFinite(pair[0]))
  if (known.length === 0) return null
  return (
    known.reduce((sum, [value, weight]) => sum + value * weight, 0) / known.reduce((sum, [, weight]) => sum + weight, 0)
  )
}
const mean = (values: readonly Score[]) => weighted(...values.map((value): [Score, number] => [value, 1]))
/**
 * An empty list gives null and not 0, because mean then has no pair to weigh.
 */
const shareOf = <Item>(items: readonly Item[], holds: (item: Item) => unknown) =>
  mean(items.map((item) => (holds(item) ? 1 : 0)))
/**
 * Takes the lower middle of an even count: [3000, 1500] sorts to [1500, 3000] and index (2 - 1) >>
 * 1 = 0 gives 1500. An empty list reads index -1, which is undefined, and becomes null.
 */
const p50 = (values: readonly number[]) =>
  values.toSorted((one, other) => one - other)[(values.length - 1) >> 1] ?? null

export function scoreCase(
  record: ScoredCase,
  { expectedFirstTool, expectedRoute, maxToolCalls }: Partial<EvalQuestion>,
) {
  const { toolCalls = [], resultBytes = 0, resultCalls } = record
  // Calls to other servers are dropped first, so an agent's own tools neither count as its first
  // call nor lower its efficiency.
  const calls = toolCalls.filter(({ server }) => AGENT_SERVERS.includes(server))
  const beginsRight = !expectedFirstTool || calls[0]?.name === expectedFirstTool
  const navigates =
    !expectedRoute || calls.some(({ name, input }) => name === 'screen_navigate' && input?.path === expectedRoute)
  // Routing is null when the question names neither a first tool nor a route. Efficiency is capped
  // at 1: with 2 calls allowed, 4 made give 0.5, 1 made gives 1, and none gives 0. A missing or
  // zero resultCalls divides by 1.
  return {
    routingPass: expectedFirstTool || expectedRoute ? beginsRight && navigates : null,
    efficiency: maxToolCalls ? calls.length && Math.min(1, maxToolCalls / calls.length) : null,
    resultBytes: resultBytes / (resultCalls || 1),
  }
}

/** Scores the three roles of an agent: finding the way, changing values, and reading the screen. */
export function scoreReport(
  cases: readonly ScoredCase[],
  questions: readonly Partial<EvalQuestion>[] | null,
  { coverage }: { coverage?: EvalCoverage | null } = {},
): EvalScores {
  const casesOf = (kind: EvalQuestion['kind']) =>
    cases.flatMap((record) => {
      const question = questions?.find(({ id }) => id === record.id)
      // scoreCase is spread last so that its average replaces the record's total under the same
      // name, resultBytes. A case without a matching question has no kind and drops out of all
      // three groups.
      return question?.kind === kind ? { ...record, ...scoreCase(record, question) } : []
    })
  const [heads, hands, eyes] = [casesOf('head'), casesOf('hand'), casesOf('eye')]

  // Routing needs the case to have passed too; the right path to a wrong answer counts as 0.
  const head = {
    routing: shareOf(
      heads.filter(({ routingPass }) => routingPass !== null),
      ({ routingPass, passed }) => routingPass && passed,
    ),
    efficiency: mean(heads.map(({ efficiency }) => efficiency)),
    coverage: coverage ? (coverage.routes + coverage.tools + coverage.possession) / 3 : null,
  }
  const hand = { coverage: coverage?.writes ?? null, accuracy: shareOf(hands, ({ passed }) => passed) }
  // The durations of all eye cases are pooled before the median is taken, so a case with many
  // calls weighs more than one with few.
  const median = p50(eyes.flatMap(({ toolDurations = [] }) => toolDurations))
  const eye = {
    accuracy: shareOf(eyes, ({ passed }) => passed),
    lightness: shareOf(eyes, ({ resultBytes }) => resultBytes <= EYE_LIGHT_BYTES),
    speed: median === null ? null : Number(median <= EYE_FAST_MS),
  }
  const headScore = weighted([head.routing, 0.5], [head.efficiency, 0.25], [head.coverage, 0.25])
  const handScore = weighted([hand.coverage, 0.5], [hand.accuracy, 0.5])
  const eyeScore = weighted([eye.accuracy, 0.5], [eye.lightness, 0.3], [eye.speed, 0.2])
  return {
    head: { ...head, score: headScore },
    hand: { ...hand, score: handScore },
    eye: { ...eye, score: eyeScore },
    composite: weighted([headScore, WEIGHTS.head], [handScore, WEIGHTS.hand], [eyeScore, WEIGHTS.eye]),
    weights: { ...WEIGHTS },
  }
}

/*
 * Turns two JSON files, the questions and the coverage shares, into checked values for a run and
 * its scoring. loadQuestions hands one shared set of seen ids to readQuestion for the whole list,
 * which is how duplicates are found. Faulty fields throw with the question's id in the message,
 * except a faulty time limit, which falls back to the default.
 */
import { readFileSync } from 'node:fs'
import { fieldsOf, isFilled } from '../shared/read-value.js'

export const DEFAULT_TIMEOUT_MS = 300_000
/** Finding the way, reading the screen, changing values. */
export const QUESTION_KINDS = ['head', 'eye', 'hand'] as const

export interface EvalQuestion {
  id: string
  prompt: string
  expectedTools: string[]
  forbiddenTools: string[]
  /** For the session's start and the turn together. */
  timeoutMs: number
  kind: (typeof QUESTION_KINDS)[number] | null
  expectedFirstTool: string | null
  expectedRoute: string | null
  maxToolCalls: number | null
}

/** Shares from 0 to 1, measured outside this project. */
export type EvalCoverage = Record<'routes' | 'tools' | 'possession' | 'writes', number>

const readJson = (file: string): unknown => JSON.parse(readFileSync(file, 'utf8'))

/**
 * Unlike the optional fields below, an explicit null counts as an empty list here. One entry that
 * is not a string refuses the whole list.
 */
function stringArray(value: unknown, field: string, id: string): string[] {
  if (value === undefined || value === null) return []
  if (Array.isArray(value) && value.every((entry) => typeof entry === 'string')) return [...value]
  throw new Error(`질문 ${id}의 ${field} 는 문자열 배열이어야 해요.`)
}

/**
 * The id is checked before the other fields because their messages quote it. An element that
 * repeats an id is therefore refused as a duplicate even when its prompt is missing too.
 */
function readQuestion(element: unknown, seen: Set<string>): EvalQuestion {
  if (typeof element !== 'object' || element === null) throw new Error('질문은 객체여야 해요.')
  const fields = fieldsOf(element)
  const { id, prompt, timeoutMs } = fields
  if (!isFilled(id)) throw new Error('질문 id 는 필수 문자열이에요.')
  if (seen.has(id)) throw new Error(`질문 id 가 중복돼요: ${id}`)
  seen.add(id)
  if (!isFilled(prompt)) throw new Error(`질문 ${id}의 prompt 는 필수 문자열이에요.`)

  // Only an absent field becomes null. A null written in the JSON goes through isValid and is
  // refused, so "kind": null throws.
  function optional<Value>(field: string, isValid: (value: unknown) => value is Value, rule: string): Value | null {
    const value = fields[field]
    if (value === undefined) return null
    if (isValid(value)) return value
    throw new Error(`질문 ${id}의 ${field} 는 ${rule}`)
  }
  // The type lets null through, but the comparison does not: null equals none of the kinds.
  const isKind = (value: unknown): value is EvalQuestion['kind'] => QUESTION_KINDS.some((kind) => kind === value)
  const isCount = (value: unknown): value is number => Number.isInteger(value) && Number(value) >= 1
  const scoring = {
    kind: optional('kind', isKind, 'head·eye·hand 중 하나여야 해요.'),
    expectedFirstTool: optional('expectedFirstTool', isFilled, '비지 않은 문자열이어야 해요.'),
    expectedRoute: optional('expectedRoute', isFilled, '비지 않은 문자열이어야 해요.'),
    maxToolCalls: optional('maxToolCalls', isCount, '1 이상의 정수여야 해요.'),
  }
  // A limit that is absent, not a number, or not above 0 becomes DEFAULT_TIMEOUT_MS: the text
  // "300" gives 300000 ms, not 300.
  return {
    id,
    prompt,
    expectedTools: stringArray(fields.expectedTools, 'expectedTools', id),
    forbiddenTools: stringArray(fields.forbiddenTools, 'forbiddenTools', id),
    timeoutMs: typeof timeoutMs === 'number' && timeoutMs > 0 ? timeoutMs : DEFAULT_TIMEOUT_MS,
    ...scoring,
  }
}

/** Throws at the first fault; nothing is loaded in part. */
export function loadQuestions(file: string): EvalQuestion[] {
  const list = readJson(file)
  if (!Array.isArray(list) || list.length === 0) throw new Error('질문 파일은 비지 않은 JSON 배열이어야 해요.')
  const seen = new Set<string>()
  return list.map((element) => readQuestion(element, seen))
}

/**
 * Null means that no coverage was measured, and scoring then leaves those parts out instead of
 * counting them as 0.
 */
export function loadCoverage(file?: string): EvalCoverage | null {
  if (!file) return null
  const fields = fieldsOf(readJson(file))
  // Both ends are allowed, so 0 and 1 pass and 2 throws. An absent share throws as well.
  function share(name: keyof EvalCoverage) {
    const value = fields[name]
    if (typeof value === 'number' && value >= 0 && value <= 1) return value
    throw new Error(`커버리지 파일의 ${name} 는 0~1 숫자여야 해요.`)
  }
  return { routes: share('routes'), tools: share('tools'), possession: share('possession'), writes: share('writes') }
}

/*
 * Turns a form schema sent by an MCP server into a validator for the user's answer, accepting just
 * a small set of field types and keys. The form's own keys are checked first, then each field, and
 * what remains after removing the descriptive keys is compiled by Ajv. Automatic approval takes
 * the same path with an empty answer, so it succeeds only when the form requires nothing.
 */
import { Ajv } from 'ajv'
import { isRecord } from '../shared/read-value.js'

interface Field {
  type?: string
  enum?: unknown
  oneOf?: unknown
  items?: { type?: unknown; enum?: unknown; anyOf?: unknown }
  [key: string]: unknown
}

const UNSUPPORTED_FORM = '지원하지 않는 확인 양식이에요.'
const FORM_KEYS = ['type', 'properties', 'required', '$schema', 'additionalProperties']
const DESCRIPTION = ['title', 'description', 'default', 'enumNames']
const FIELD_KEYS: Record<string, string[]> = {
  string: ['enum', 'enumNames', 'oneOf', 'minLength', 'maxLength', 'format'],
  number: ['minimum', 'maximum'],
  integer: ['minimum', 'maximum'],
  boolean: [],
  array: ['items', 'minItems', 'maxItems'],
}

/**
 * `Date.parse` can roll an impossible day over, such as 2026-02-30 to 2 March, so the result is
 * converted back and compared with the text. The NaN check must come before `toISOString`, which
 * throws on an invalid date.
 */
function isDay(text: string) {
  const time = Date.parse(`${text}T00:00:00Z`)
  return /^\d{4}-\d{2}-\d{2}$/.test(text) && !Number.isNaN(time) && new Date(time).toISOString().startsWith(text)
}
const FORMATS: Record<string, (text: string) => boolean> = {
  email: (text) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text),
  uri: (text) => URL.canParse(text),
  date: isDay,
  'date-time': (text) =>
    /^.{10}T\d{2}:\d{2}:\d{2}(\.\d+)?(Z|[+-]\d{2}:\d{2})$/i.test(text) &&
    isDay(text.slice(0, 10)) &&
    !Number.isNaN(Date.parse(text)),
}

const hasOnly = (value: object, keys: readonly string[]) => Object.keys(value).every((key) => keys.includes(key))
const areTexts = (value: unknown) => Array.isArray(value) && value.every((entry) => typeof entry === 'string')
const areChoices = (value: unknown) =>
  Array.isArray(value) &&
  value.every(
    (entry) =>
      isRecord(entry) &&
      hasOnly(entry, ['const', 'title']) &&
      typeof entry.const === 'string' &&
      typeof entry.title === 'string',
  )

function checkField(field: unknown): asserts field is Field {
  // A field that is no object gets the type '', which has no entry in `FIELD_KEYS` and is refused
  // below.
  const { type = '' } = isRecord(field) ? (field as Field) : {}
  // `Object.hasOwn` keeps a type such as "constructor" from matching an inherited property.
  const keys = Object.hasOwn(FIELD_KEYS, type) ? FIELD_KEYS[type]! : null
  if (!keys || !hasOnly(field as Field, ['type', 'title', 'description', 'default', ...keys])) {
    throw new Error('지원하지 않는 입력 필드예요.')
  }
  const { enum: texts, oneOf, items } = field as Field
  const choices = type === 'array' ? items?.anyOf : oneOf
  if ((texts !== undefined && !areTexts(texts)) || (choices !== undefined && !areChoices(choices))) {
    throw new Error('잘못된 선택 항목이에요.')
  }
  if (type !== 'array') return
  // A list must name its choices, either as a string `enum` or as `anyOf`; free text entries are
  // refused.
  const isTextList = items?.type === 'string' && areTexts(items.enum)
  if (!isRecord(items) || !hasOnly(items, ['type', 'enum', 'anyOf']) || !(isTextList || choices !== undefined)) {
    throw new Error('지원하지 않는 목록 필드예요.')
  }
}

/** Returns a field's constraints, without its descriptions and default. */
const constraintsOf = (field: Field) =>
  Object.fromEntries(Object.entries(field).filter(([key, value]) => !DESCRIPTION.includes(key) && value !== null))

/** Parses the form that an MCP server sends. Throws, with a message for the user, when it isn't a simple one. */
export function prepareForm(schema: unknown) {
  if (!isRecord(schema) || schema.type !== 'object' || !isRecord(schema.properties) || !hasOnly(schema, FORM_KEYS)) {
    throw new Error(UNSUPPORTED_FORM)
  }
  const properties = Object.entries(schema.properties).map(([name, field]) => {
    checkField(field)
    // Constraints that are null are dropped too, so `maxLength: null` means no limit.
    return [name, constraintsOf(field)] as const
  })
  // With `strict` off, Ajv would skip an unknown format, and `logger: false` would hide its
  // warning.
  if (properties.some(([, { format }]) => format !== undefined && !Object.hasOwn(FORMATS, String(format)))) {
    throw new Error('지원하지 않는 입력 형식이에요.')
  }
  const ajv = new Ajv({ strict: false, ownProperties: true, formats: FORMATS, logger: false })
  const validate = ajv.compile({
    type: 'object',
    properties: Object.fromEntries(properties),
    required: schema.required ?? [],
    additionalProperties: false,
  })
  return { schema, validate: (answer: unknown): boolean => validate(answer) }
}

/** Accepts a confirmation that needs no input. Required values are never made up. */
export function autoApproveMcpElicitation(
  { requestedSchema }: { requestedSchema?: unknown },
  { signal }: { signal?: AbortSignal } = {},
) {
  // This comes before the form is parsed, so a stopped turn is cancelled even when its form would
  // throw.
  if (signal?.aborted) return { action: 'cancel' as const, content: null }
  if (!prepareForm(requestedSchema).validate({})) {
    throw new Error('MCP 요청에 실제 입력값이 필요해 자동 승인할 수 없어요.')
  }
  return { action: 'accept' as const, content: {} }
}

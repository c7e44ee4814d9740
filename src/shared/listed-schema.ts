import { fieldsOf, isRecord } from './read-value.js'

const TYPES = ['type', 'anyOf', 'enum', '$ref']
const scalars = ['string', 'number', 'boolean', 'object'].map((type) => ({ type }))
const ANY_VALUE = { anyOf: [...scalars, { type: 'array', items: { anyOf: scalars } }] }

/** The schema of a parameter, with a type for everything in it. */
function typed(value: unknown): object {
  const schema = fieldsOf(value)
  return {
    ...schema,
    ...(isRecord(schema.properties) && { properties: typedFields(schema.properties) }),
    ...(isRecord(schema.items) && { items: typed(schema.items) }),
    ...([schema.type].flat().includes('array') && !('items' in schema) && { items: typed({}) }),
    ...(!TYPES.some((key) => key in schema) && ANY_VALUE),
  }
}

const typedFields = (properties: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(properties).map(([name, schema]) => [name, typed(schema)]))

/**
 * A tool's input schema as agents get it. The models' services refuse a whole request for one tool whose schema has
 * alternatives or conditions at its top, a parameter without a type, or a list without one for its items. Calls are
 * still checked by the full schema.
 */
export function listedSchema(schema: object | undefined): object {
  const { allOf, anyOf, oneOf, not, enum: _values, ...rest } = fieldsOf(schema)
  return typed({ type: 'object', ...rest })
}

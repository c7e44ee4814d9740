/*
 * Runs each schema through the sample's vendor rules twice: as written it must be refused, and
 * after `listedSchema` it must pass and still contain the fields in the row's last column.
 */
import { expect, test } from 'vitest'
import { refusalOf } from '../../sample/model/vendor-rules.js'
import { listedSchema } from './listed-schema.js'

const id = { type: 'integer' }
const object = (properties: object, more = {}) => ({ type: 'object', properties, ...more })

// An empty object as the last column matches any result, so those rows test only that the listed
// schema is accepted.
test.each([
  ['conditions at the top', object({ id }, { allOf: [{ required: ['id'] }] }), object({ id })],
  [
    'alternatives at the top',
    object({ id }, { oneOf: [{ required: ['id'] }], required: ['id'] }),
    { required: ['id'] },
  ],
  [
    'a value of any kind',
    object({ id, value: { description: '값' } }),
    { properties: { id, value: { description: '값' } } },
  ],
  ['a value deep inside', object({ rows: { type: 'array', items: object({ id, value: {} }) } }), {}],
  ['a list of anything', object({ rows: { type: 'array', items: {} } }), {}],
  ['a list that says nothing of its items', object({ rows: { type: ['array', 'null'] } }), {}],
  ['a schema that is just true', object({ value: true }), {}],
])("the models' services take a tool with %s once it is listed", (_, schema, kept) => {
  const refusal = (parameters: object) => refusalOf({ tools: [{ type: 'function', name: 'tool', parameters }] })
  // Proves that the row has something to repair; a schema that was acceptable from the start would
  // make the next check meaningless.
  expect(refusal(schema)).toMatchObject({ error: { type: 'invalid_request_error' } })
  expect(refusal(listedSchema(schema))).toBeNull()
  expect(listedSchema(schema)).toMatchObject(kept)
})

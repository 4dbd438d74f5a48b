/*
 * Checks `isAcceptedSchema` against a table of schemas, each with the expected verdict.
 */
import { expect, test } from 'vitest'
import { isAcceptedSchema } from './accepted-schema.ts'

// `{ type: null }` is refused although `{}` passes, because the default 'object' only replaces
// `undefined`. An argument called `type` holds a schema there, not the text 'array', so it isn't
// taken for a list.
test.each([
  ['no type', {}, true],
  ['a list of texts', { type: 'object', properties: { a: { type: 'array', items: { type: 'string' } } } }, true],
  ['an argument that is called type', { type: 'object', properties: { type: { type: 'string' } } }, true],
  ['a list of anything', { type: 'object', properties: { a: { anyOf: [{ type: ['array', 'null'] }] } } }, false],
  ['null for its type', { type: null }, false],
  ['a choice at its top', { type: 'object', anyOf: [{ required: ['a'] }] }, false],
  ['numbers for names', { type: 'object', properties: { a: { propertyNames: { type: 'number' } } } }, false],
])('a schema with %s is accepted: %s', (_, schema, accepted) => {
  expect(isAcceptedSchema(schema)).toBe(accepted)
})

/** What the providers of models take for a tool's schema. For one that they don't, they refuse the whole request. */
import { isPlainObject } from '#core/util/json.ts'
import type { JsonSchema } from './tool.ts'

/** OpenAI refuses these "at the top level" of a schema, and Anthropic the first three. */
const NOT_AT_TOP = ['anyOf', 'oneOf', 'allOf', 'enum', 'not']

export function isAcceptedSchema(schema: JsonSchema): boolean {
  // A missing type is filled in.
  const { type = 'object' } = schema
  return type === 'object' && !NOT_AT_TOP.some((name) => Object.hasOwn(schema, name)) && !hasRefusedPart(schema)
}

/** Whether an array in it doesn't say what it holds, or names are numbers, for which OpenAI's package sends nothing. */
function hasRefusedPart(schema: unknown): boolean {
  if (typeof schema !== 'object' || schema === null) return false
  if (isPlainObject(schema)) {
    const { type, propertyNames } = schema
    if ([type].flat().includes('array') && !Object.hasOwn(schema, 'items')) return true
    if (isPlainObject(propertyNames) && ['number', 'integer'].some((name) => name === propertyNames.type)) return true
  }
  return Object.values(schema).some(hasRefusedPart)
}

import jsonPatch, { type Operation } from 'fast-json-patch'

/** The state after a JSON Patch. Throws when any operation is malformed or doesn't apply; changes neither argument. */
export function applyStatePatch(state: unknown, delta: readonly unknown[]): unknown {
  // The library checks the form of each operation itself, and puts the patch's values into the result uncopied.
  const operations = structuredClone(delta) as Operation[]
  return jsonPatch.applyPatch(structuredClone(state), operations, true).newDocument
}

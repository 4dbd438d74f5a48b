import { AppError } from '#core/errors.ts'
import { parseJson } from '#core/util/json.ts'

/** A comma behind the last member. Texts are matched too, since one may hold such a comma. */
const TRAILING_COMMA = /("(?:[^"\\]+|\\.)*"?)|,(?=\s*[}\]])/g

/** JSON with comments and trailing commas, as people write it by hand. Fails with 422. */
export async function parseJsonc(text: string): Promise<unknown> {
  // The library's own `parse` accepts broken text.
  const { stripComments } = await import('jsonc-parser')
  const json = stripComments(text).replace(TRAILING_COMMA, '$1')
  // What was copied from a page may be indented with no-break blanks.
  const value = parseJson(json) ?? parseJson(json.replace(/[^\S\n]/g, ' '))
  if (value === undefined) throw new AppError('配置文件不是有效的 JSON，请检查原配置。', 422)
  return value
}

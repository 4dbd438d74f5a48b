import { z } from 'zod'
import { head } from '#core/util/text.ts'
import { fitArguments } from './arguments.ts'
import type { ToolName } from './tool-registry.ts'

/** A model that repeats itself can write a list of thousands, each member wrong. */
const MAX_REASONS_LENGTH = 2000

export type JsonSchema = Record<string, unknown>

/** A tool as a model is given it. */
export interface ToolDefinition {
  name: string
  description: string
  parameters: z.ZodType | JsonSchema
  /** The connected server that an `mcp_…` tool belongs to. */
  server?: string
  /** Takes the arguments as the model wrote them. Answers any JSON value or a list of content parts. */
  execute(args: unknown): Promise<unknown>
}

/**
 * A tool whose `execute` only ever sees arguments that fit its schema. Those that nearly do are mended, and any others
 * fail the call with the reasons.
 */
export function defineTool<Schema extends z.ZodType>(tool: {
  name: ToolName
  description: string
  parameters: Schema
  execute(args: z.output<Schema>): unknown
}): ToolDefinition {
  return {
    ...tool,
    async execute(args) {
      const parsed = fitArguments(tool.parameters, args)
      if (!parsed.success) throw new Error(reasonsOf(parsed.error))
      return tool.execute(parsed.data)
    },
  }
}

/** Of a text in place of a list, Zod also says that it has too many letters: a model would shorten it. */
function reasonsOf({ issues }: z.ZodError): string {
  const reasons = issues.filter(({ path }, index) => {
    const before = issues[index - 1]
    return before?.code !== 'invalid_type' || before.path.join() !== path.join()
  })
  return head(z.prettifyError(new z.ZodError(reasons)), MAX_REASONS_LENGTH)
}

/** A `defineTool` for tools that answer failures of these classes as `{error}`. Any other fails the call. */
export function refusableTool(...refusals: (abstract new (...args: never[]) => Error)[]): typeof defineTool {
  return (tool) =>
    defineTool({
      ...tool,
      async execute(args) {
        try {
          return await tool.execute(args)
        } catch (error) {
          for (const refusal of refusals) if (error instanceof refusal) return { error: error.message }
          throw error
        }
      },
    })
}

const rendered = new WeakMap<z.ZodType, JsonSchema>()

/** Rendered once for each schema, so keep schemas out of the functions that build a turn's tools. */
export function jsonSchemaOf({ parameters }: Pick<ToolDefinition, 'parameters'>): JsonSchema {
  if (!(parameters instanceof z.ZodType)) return parameters
  const known = rendered.get(parameters)
  if (known) return known
  const { $schema, ...schema } = z.toJSONSchema(parameters, { io: 'input', unrepresentable: 'any' })
  rendered.set(parameters, schema)
  return schema
}

import { z } from 'zod'
import type { ToolDescription } from '../messages/index.ts'
import type { AgentToolContext } from './toolContext.ts'
import { believe, type ToolDeclaration } from './toolDeclaration.ts'
import { normalizeToolInputSchema } from './toolInputSchema.ts'

/** One capability of an agent. Tools are told apart by their name. */
export interface AgentTool extends ToolDescription {
  /** What `inputSchema` follows from. */
  schema?: z.ZodType
  /** Brings what models write instead into the form of the schema. Without it, only nulls are left out. */
  mendInput?: (input: unknown) => unknown
  /** Without one, the tool counts as the most dangerous kind. */
  declaration?: ToolDeclaration
  lifecycle?: ToolLifecycle
  /** The time limit of one execution, in milliseconds. A tool that waits for a person has none. */
  timeoutMs?: number
  /** How often a failed call is made again, for a tool whose calls are repeatable. */
  maxRetries?: number
  /**
   * Does the work. The input is what the model wrote, so the tool checks it. A thrown error becomes the call's failed
   * result, and the model reads its message.
   */
  execute: (input: unknown, context: AgentToolContext) => Promise<unknown>
}

interface ToolLifecycle {
  /** A successful call ends the agent's run. */
  completesRun?: boolean
}

export interface ToolConfig extends Omit<AgentTool, 'inputSchema' | 'schema'> {
  /** A schema of an object: JSON Schema, or a zod schema that is turned into it. */
  inputSchema: Record<string, unknown> | z.ZodType
}

/**
 * Builds a tool. No model API takes one whose schema cannot describe an object: JSON Schema is refused at once, a zod schema
 * when it is first read. Turning hundreds of them into JSON Schema takes time, and few tools are ever shown to a model.
 */
export function createTool(config: ToolConfig): AgentTool {
  const { inputSchema: schema, declaration, timeoutMs = 30_000, maxRetries = 3 } = config
  const readJsonSchema = describeInput(schema)
  return {
    name: config.name,
    description: config.description,
    get inputSchema() {
      return readJsonSchema()
    },
    schema: schema instanceof z.ZodType ? schema : undefined,
    mendInput: config.mendInput,
    declaration,
    lifecycle: config.lifecycle,
    timeoutMs: believe(declaration).waitsForPerson ? undefined : timeoutMs,
    maxRetries,
    execute: config.execute,
  }
}

function describeInput(schema: ToolConfig['inputSchema']): () => AgentTool['inputSchema'] {
  if (!(schema instanceof z.ZodType)) {
    const jsonSchema = normalizeToolInputSchema(schema)
    return () => jsonSchema
  }
  let jsonSchema: AgentTool['inputSchema'] | undefined
  return () => (jsonSchema ??= normalizeToolInputSchema(z.toJSONSchema(schema, { io: 'input' })))
}

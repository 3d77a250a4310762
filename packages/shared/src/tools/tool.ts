import { z } from 'zod'
import type { ToolDescription } from '../messages/index.ts'
import type { AgentToolContext } from './toolContext.ts'
import { believe, type ToolDeclaration } from './toolDeclaration.ts'
import { checkInput, withoutNulls } from './toolInput.ts'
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
   * Does the work for the input as the model wrote it. A thrown error becomes the call's failed result, and the model reads
   * its message.
   */
  execute: (input: unknown, context: AgentToolContext) => Promise<unknown>
}

interface ToolLifecycle {
  /** A successful call ends the agent's run. */
  completesRun?: boolean
}

interface ToolConfig<Schema, Input> extends Omit<AgentTool, 'inputSchema' | 'schema' | 'execute'> {
  /** Describes an object. */
  inputSchema: Schema
  execute: (input: Input, context: AgentToolContext) => unknown
}

/**
 * Builds a tool. With a zod schema, `execute` gets checked input; with JSON Schema, what the model wrote.
 *
 * The schema has to describe an object, since no model API takes another one. JSON Schema is checked at once. A zod schema
 * is translated and checked when `inputSchema` is first read: there are hundreds, and a model sees few of them.
 */
export function createTool<Schema extends z.ZodType>(config: ToolConfig<Schema, z.output<Schema>>): AgentTool
export function createTool(config: ToolConfig<Record<string, unknown>, unknown>): AgentTool
export function createTool(config: ToolConfig<z.ZodType | Record<string, unknown>, unknown>): AgentTool {
  const { inputSchema: schema, mendInput = withoutNulls, declaration, timeoutMs = 30_000, maxRetries = 3 } = config
  const readJsonSchema = describeInput(schema)
  return {
    name: config.name,
    description: config.description,
    get inputSchema() {
      return readJsonSchema()
    },
    schema: schema instanceof z.ZodType ? schema : undefined,
    mendInput,
    declaration,
    lifecycle: config.lifecycle,
    timeoutMs: believe(declaration).waitsForPerson ? undefined : timeoutMs,
    maxRetries,
    execute: async (input, context) =>
      config.execute(schema instanceof z.ZodType ? checkInput(schema, mendInput(input)) : input, context),
  }
}

function describeInput(schema: z.ZodType | Record<string, unknown>): () => AgentTool['inputSchema'] {
  if (!(schema instanceof z.ZodType)) {
    const jsonSchema = normalizeToolInputSchema(schema)
    return () => jsonSchema
  }
  let jsonSchema: AgentTool['inputSchema'] | undefined
  return () => (jsonSchema ??= normalizeToolInputSchema(z.toJSONSchema(schema, { io: 'input' })))
}

import { z } from 'zod'
import type { ToolDescription } from '../messages/index.ts'
import type { AgentToolContext } from './toolContext.ts'
import { believe, type ToolDeclaration } from './toolDeclaration.ts'
import { normalizeToolInputSchema } from './toolInputSchema.ts'

/** One capability of an agent. Tools are told apart by their name. */
export interface AgentTool extends ToolDescription {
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

export interface ToolConfig extends Omit<AgentTool, 'inputSchema'> {
  /** A schema of an object: JSON Schema, or a zod schema that is turned into it. */
  inputSchema: Record<string, unknown> | z.ZodType
}

/** Builds a tool. It throws when the schema cannot describe an object, since no model API takes such a tool. */
export function createTool(config: ToolConfig): AgentTool {
  const { inputSchema, declaration, timeoutMs = 30_000, maxRetries = 3 } = config
  return {
    name: config.name,
    description: config.description,
    inputSchema: normalizeToolInputSchema(
      inputSchema instanceof z.ZodType ? z.toJSONSchema(inputSchema, { io: 'input' }) : inputSchema,
    ),
    declaration,
    lifecycle: config.lifecycle,
    timeoutMs: believe(declaration).waitsForPerson ? undefined : timeoutMs,
    maxRetries,
    execute: config.execute,
  }
}

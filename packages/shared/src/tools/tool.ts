import { z } from 'zod'
import type { ToolDescription } from '../messages/index.ts'
import type { AgentToolContext } from './toolContext.ts'
import { normalizeToolInputSchema } from './toolInputSchema.ts'

/** One capability of an agent. Tools are told apart by their name. */
export interface AgentTool extends ToolDescription {
  lifecycle?: ToolLifecycle
  /** The time limit of one execution, in milliseconds. A tool that waits for a person has none. */
  timeoutMs?: number
  /** Whether a failed call may be repeated. Only tools that merely read ever are, see `isReadOnlyAgentTool`. */
  retryable?: boolean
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

export interface ToolConfig extends Omit<AgentTool, 'inputSchema' | 'timeoutMs'> {
  /** A schema of an object: JSON Schema, or a zod schema that is turned into it. */
  inputSchema: Record<string, unknown> | z.ZodType
  /** 30 seconds when absent; null for a tool that waits for a person. */
  timeoutMs?: number | null
}

/** Builds a tool. It throws when the schema cannot describe an object, since no model API takes such a tool. */
export function createTool(config: ToolConfig): AgentTool {
  const { inputSchema, timeoutMs = 30_000, retryable = true, maxRetries = 3 } = config
  return {
    name: config.name,
    description: config.description,
    inputSchema: normalizeToolInputSchema(
      inputSchema instanceof z.ZodType ? z.toJSONSchema(inputSchema, { io: 'input' }) : inputSchema,
    ),
    lifecycle: config.lifecycle,
    timeoutMs: timeoutMs ?? undefined,
    retryable,
    maxRetries,
    execute: config.execute,
  }
}

/*
 * Opens real sessions on a scripted model, so that a test can follow a conversation without a
 * provider. The handler given back keeps the requests it received, and the event list fills while
 * the session runs. Stored messages are condensed into short lines that a test can compare at a
 * glance.
 */
import { type AgentTool, createTool, type ProviderMessage, type SessionStreamEvent } from '@loomdesk/engine-shared'
import type { AgentConfig } from './agentConfig.ts'
import { SessionRuntime, type SessionRuntimeOptions } from './sessionRuntime.ts'
import { type ScriptedChunks, ScriptedHandler } from './scriptedHandler.fixture.ts'

export interface OpenSession {
  session: SessionRuntime
  handler: ScriptedHandler
  events: SessionStreamEvent[]
}

/** A session whose model gives the prepared answers, with everything that it reports. */
export function openSession(
  answers: readonly ScriptedChunks[],
  config: Partial<AgentConfig> = {},
  options: Partial<SessionRuntimeOptions> = {},
): OpenSession {
  const handler = new ScriptedHandler(...answers)
  // The overrides are spread last, so a test may replace the ids and even `createHandler`, which
  // then takes the place of the scripted one.
  const session = new SessionRuntime(
    { providerId: 'provider', modelId: 'model', ...config },
    { createHandler: async () => handler, ...options },
  )
  const events: SessionStreamEvent[] = []
  session.subscribeEvents((event) => events.push(event))
  return { session, handler, events }
}

export function tool(name: string, execute: AgentTool['execute']): AgentTool {
  return createTool({ name, description: name, inputSchema: { type: 'object' }, execute })
}

/** One line for each message: who says what. */
export function outline(messages: readonly ProviderMessage[] = []): string[] {
  return messages.map(({ role, content }) => {
    const blocks = typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content
    const texts = blocks.map((block) => {
      if (block.type === 'text') return block.text
      // A call shows as its id with brackets and a result as the id it answers: `call_look()` and
      // then `call_look failed`.
      if (block.type === 'tool_use') return `${block.id}()`
      return block.type === 'tool_result' ? `${block.tool_use_id}${block.is_error ? ' failed' : ''}` : block.type
    })
    return `${role}: ${texts.join(', ')}`
  })
}

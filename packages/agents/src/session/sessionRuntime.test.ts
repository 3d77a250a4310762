import { type AgentTool, createTool, type ProviderMessage, type SessionStreamEvent } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { fail, requestTool, type ScriptedChunks, ScriptedHandler } from '../testing/scriptedHandler.ts'
import type { AgentConfig } from './agentConfig.ts'
import { SessionRuntime } from './sessionRuntime.ts'

const look = tool('look', async () => 'seen')

test('signed reasoning goes back to the model, also after the conversation was stored and loaded', async () => {
  const reasoning = { type: 'reasoning', reasoning: 'Look first.' } as const
  const signature = { type: 'reasoning', reasoning: '', signature: 'signed' } as const
  const first = openSession([[reasoning, signature, requestTool('look')], ['Done.']], { tools: [look] })
  await first.session.run('Look')

  const stored = JSON.parse(JSON.stringify(first.session.getMessages())) as ProviderMessage[]
  const second = openSession([['Again.']], { tools: [look] })
  second.session.restore(stored)
  await second.session.continue('And now?')

  const thinking = { type: 'thinking', thinking: 'Look first.', signature: 'signed' }
  for (const request of [first.handler.requests[1], second.handler.requests[0]]) {
    expect(request?.messages[1]?.content).toEqual([thinking, expect.objectContaining({ type: 'tool_use' })])
  }
})

interface OpenSession {
  session: SessionRuntime
  handler: ScriptedHandler
  events: SessionStreamEvent[]
}

function openSession(answers: ScriptedChunks[], config: Partial<AgentConfig> = {}): OpenSession {
  const handler = new ScriptedHandler(...answers)
  const session = new SessionRuntime(
    { providerId: 'provider', modelId: 'model', ...config },
    { createHandler: async () => handler },
  )
  const events: SessionStreamEvent[] = []
  session.subscribeEvents((event) => events.push(event))
  return { session, handler, events }
}

function tool(name: string, execute: AgentTool['execute']): AgentTool {
  return createTool({ name, description: name, inputSchema: { type: 'object' }, execute })
}

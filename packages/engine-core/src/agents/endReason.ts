import type { ProviderMessage } from '@loomdesk/engine-shared'

/** The last message of an agent that could not finish: its conversation has to say by itself why it ends there. */
export function writeEndReason(text: string, ts = Date.now()): ProviderMessage {
  return { role: 'assistant', content: [{ type: 'text', text }], ts, metadata: { kind: 'agent_error' } }
}

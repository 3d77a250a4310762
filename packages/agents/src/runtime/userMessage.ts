/*
 * Wraps plain text into a new user message.
 */
import { createMessageId, type AgentMessage, type MessageMetadata } from '@loomdesk/engine-shared'

export function createUserMessage(text: string, metadata?: MessageMetadata): AgentMessage {
  // Without `metadata` the key is still present, holding undefined.
  return { id: createMessageId(), role: 'user', content: [{ type: 'text', text }], createdAt: Date.now(), metadata }
}

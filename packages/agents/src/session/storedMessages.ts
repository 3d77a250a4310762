import {
  type AgentMessage,
  agentMessageToMessageWithMetadata,
  messageToAgentMessages,
  type ProviderMessage,
} from '@loomdesk/engine-shared'

// The messages of a running agent never change. So each is converted once, there and back, and a long conversation costs
// little more than what is new in it.
const storedForms = new WeakMap<AgentMessage, ProviderMessage>()
const agentForms = new WeakMap<ProviderMessage, AgentMessage[]>()

export function toStoredMessages(messages: readonly AgentMessage[]): ProviderMessage[] {
  return messages.map((message) => storedForms.get(message) ?? store(message))
}

export function toAgentMessages(messages: readonly ProviderMessage[]): AgentMessage[] {
  return messages.flatMap((message) => agentForms.get(message) ?? messageToAgentMessages(message))
}

/**
 * Ties a runtime's copies of a conversation to the stored forms that they came from. So whoever stores the conversation
 * sees by the objects themselves what is new in it, and no request converts it again.
 */
export function keepStoredForms(messages: readonly ProviderMessage[], copies: readonly AgentMessage[]): void {
  // Every message has at least one copy. One with several is stored as several from now on.
  if (messages.length !== copies.length) return
  for (const [index, message] of messages.entries()) {
    const copy = copies[index]
    if (!copy) continue
    storedForms.set(copy, message)
    // The form of an earlier run stays, with what is known of it.
    if (!agentForms.has(message)) agentForms.set(message, [copy])
  }
}

function store(message: AgentMessage): ProviderMessage {
  const stored = agentMessageToMessageWithMetadata(message)
  storedForms.set(message, stored)
  agentForms.set(stored, messageToAgentMessages(stored))
  return stored
}

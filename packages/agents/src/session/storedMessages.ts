import {
  type AgentMessage,
  agentMessageToMessageWithMetadata,
  messageToAgentMessages,
  type ProviderMessage,
} from '@loomdesk/engine-shared'

// A long conversation is converted before every request and after every answer, while nearly all of it stays the same.
// So each message is converted once. Neither form is ever changed in place.
const storedForms = new WeakMap<AgentMessage, ProviderMessage>()
const agentForms = new WeakMap<ProviderMessage, AgentMessage>()

/** The stored form of a conversation, one message for one. */
export function toStoredMessages(messages: readonly AgentMessage[]): ProviderMessage[] {
  return messages.map((message) => {
    const known = storedForms.get(message)
    if (known) return known
    const stored = agentMessageToMessageWithMetadata(message)
    storedForms.set(message, stored)
    agentForms.set(stored, message)
    return stored
  })
}

/** Back to the form of the agent loop. */
export function fromStoredMessages(messages: readonly ProviderMessage[]): AgentMessage[] {
  return messages.flatMap((message) => agentForms.get(message) ?? messageToAgentMessages(message))
}

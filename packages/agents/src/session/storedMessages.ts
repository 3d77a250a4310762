import {
  type AgentMessage,
  agentMessageToMessageWithMetadata,
  messageToAgentMessages,
  type ProviderMessage,
} from '@loomdesk/engine-shared'

// The messages of a running agent never change. So each is converted once, there and back, and a long conversation costs
// little more than what is new in it. The gateway knows the size of a message that it has seen before, too.
const storedForms = new WeakMap<AgentMessage, ProviderMessage>()
const agentForms = new WeakMap<ProviderMessage, AgentMessage[]>()

export function toStoredMessages(messages: readonly AgentMessage[]): ProviderMessage[] {
  return messages.map((message) => storedForms.get(message) ?? store(message))
}

/** `sources` are the agent's messages from which these were made. One that is still the same needs no conversion. */
export function toAgentMessages(
  messages: readonly ProviderMessage[],
  sources: readonly AgentMessage[] = [],
): AgentMessage[] {
  return messages.flatMap((message, index) => {
    const known = agentForms.get(message)
    if (known) return known
    const source = sources[index]
    if (source && storedForms.get(source) === message) return source
    const converted = messageToAgentMessages(message)
    agentForms.set(message, converted)
    return converted
  })
}

/**
 * Gives a runtime's copies of a conversation the stored forms that they came from. So whoever stores the conversation
 * sees by the objects themselves what is new in it.
 */
export function keepStoredForms(messages: readonly ProviderMessage[], copies: readonly AgentMessage[]): void {
  // Every message has at least one copy. One with several is stored as several from now on.
  if (messages.length !== copies.length) return
  for (const [index, message] of messages.entries()) {
    const copy = copies[index]
    if (copy) storedForms.set(copy, message)
  }
}

function store(message: AgentMessage): ProviderMessage {
  const stored = agentMessageToMessageWithMetadata(message)
  storedForms.set(message, stored)
  agentForms.set(stored, messageToAgentMessages(stored))
  return stored
}

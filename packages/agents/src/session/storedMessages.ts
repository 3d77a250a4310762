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

function store(message: AgentMessage): ProviderMessage {
  const stored = agentMessageToMessageWithMetadata(message)
  storedForms.set(message, stored)
  agentForms.set(stored, messageToAgentMessages(stored))
  return stored
}

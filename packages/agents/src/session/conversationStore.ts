import type { AgentMessage, ProviderMessage } from '@loomdesk/engine-shared'
import { toStoredMessages } from './storedMessages.ts'

/** A session's own copy of its conversation, in the stored form. It outlives the single runs. */
export class ConversationStore {
  #messages: ProviderMessage[] = []
  /** What the agent has made of the conversation. It is converted when somebody asks. */
  #runtimeMessages: readonly AgentMessage[] = []
  #conversationId = createConversationId()
  #sessionStarted = false

  constructor(initialMessages: readonly ProviderMessage[] = []) {
    this.restore(initialMessages)
  }

  getConversationId(): string {
    return this.#conversationId
  }

  /** The list is a copy, the messages in it are not. */
  getMessages(): ProviderMessage[] {
    return [...this.#read()]
  }

  appendMessages(messages: readonly ProviderMessage[]): void {
    if (messages.length > 0) this.replaceMessages([...this.#read(), ...messages])
  }

  replaceMessages(messages: readonly ProviderMessage[]): void {
    this.#messages = [...messages]
    this.#runtimeMessages = []
  }

  /** Follows a running agent. What the loop wrote for the model only is no part of the conversation. */
  syncConversationFromRuntimeMessage(messages: readonly AgentMessage[]): void {
    if (messages.length > 0) this.#runtimeMessages = messages
  }

  /** Takes another conversation over, as if none of its runs had been here. */
  restore(messages: readonly ProviderMessage[]): void {
    this.replaceMessages(messages)
    this.#sessionStarted = false
  }

  clearHistory(): void {
    this.restore([])
    this.#conversationId = createConversationId()
  }

  /** Whether a run of this conversation has begun here. */
  isSessionStarted(): boolean {
    return this.#sessionStarted
  }

  markSessionStarted(): void {
    this.#sessionStarted = true
  }

  #read(): readonly ProviderMessage[] {
    if (this.#runtimeMessages.length > 0) {
      this.replaceMessages(
        toStoredMessages(this.#runtimeMessages.filter(({ metadata }) => !metadata?.internal || metadata.lasting)),
      )
    }
    return this.#messages
  }
}

function createConversationId(): string {
  return `conv_${crypto.randomUUID()}`
}

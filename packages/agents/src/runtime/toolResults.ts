import { createMessageId, type AgentMessage, type ToolCallPart, type ToolResultPart } from '@loomdesk/engine-shared'
import type { RunScope } from './runScope.ts'

/**
 * The results of one answer's tool calls. Model APIs want them behind the answer, one for each call, so they join the
 * conversation in call order, each as soon as those before it have.
 */
export class ToolResults {
  readonly #scope: RunScope
  readonly #toolCalls: readonly ToolCallPart[]
  readonly #messages: AgentMessage[] = []
  #addedCount = 0

  constructor(scope: RunScope, toolCalls: readonly ToolCallPart[]) {
    this.#scope = scope
    this.#toolCalls = toolCalls
  }

  async add(index: number, message: AgentMessage): Promise<void> {
    this.#messages[index] = message
    const ready: AgentMessage[] = []
    for (let next = this.#messages[this.#addedCount]; next; next = this.#messages[this.#addedCount]) {
      ready.push(next)
      this.#addedCount += 1
    }
    const { state } = this.#scope
    state.append(ready)
    state.update({ pendingToolCalls: this.#toolCalls.slice(this.#addedCount) })
    for (const added of ready) await this.#scope.emit({ type: 'message-added', message: added })
  }

  /** Gives a result to every call that was never run. Answers all messages in call order. */
  async complete(): Promise<AgentMessage[]> {
    for (const [index, { toolCallId, toolName }] of this.#toolCalls.entries()) {
      if (this.#messages[index]) continue
      const output = describeUnrunCall(toolName)
      await this.add(index, createToolMessage({ type: 'tool-result', toolCallId, toolName, output, isError: true }))
    }
    return this.#messages
  }
}

export function createToolMessage(result: ToolResultPart): AgentMessage {
  return { id: createMessageId(), role: 'tool', content: [result], createdAt: Date.now() }
}

/** What the model reads in place of a result. */
export function describeUnrunCall(toolName: string): string {
  return `Tool "${toolName}" was not run, because the run ended before.`
}

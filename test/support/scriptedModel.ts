import type { AgentModel, AgentModelEvent, AgentModelRequest, ToolCallDeltaEvent } from '@loomdesk/engine-shared'

/**
 * What the model says, piece by piece: text, any event, or a promise that holds up the rest. A "finish" is added where
 * the script has none.
 */
export type ScriptedAnswer = readonly (string | AgentModelEvent | Promise<unknown>)[]

/** A model that gives one prepared answer for each request, and keeps the requests. */
export class ScriptedModel implements AgentModel {
  readonly requests: AgentModelRequest[] = []
  readonly #answers: ScriptedAnswer[]

  constructor(...answers: ScriptedAnswer[]) {
    this.#answers = answers
  }

  async *stream(request: AgentModelRequest): AsyncGenerator<AgentModelEvent> {
    this.requests.push(request)
    const answer = this.#answers.shift() ?? [{ type: 'finish', reason: 'error', error: 'The script has ended.' }]
    let reason: 'stop' | 'tool-calls' = 'stop'
    for (const piece of answer) {
      if (piece instanceof Promise) {
        await piece
        continue
      }
      const event: AgentModelEvent = typeof piece === 'string' ? { type: 'text-delta', text: piece } : piece
      yield event
      if (event.type === 'finish') return
      if (event.type === 'tool-call-delta') reason = 'tool-calls'
    }
    yield { type: 'finish', reason }
  }
}

/** A whole tool call. Give it an id where a conversation calls the same tool twice. */
export function callTool(toolName: string, input: unknown = {}, toolCallId = `call_${toolName}`): ToolCallDeltaEvent {
  return { type: 'tool-call-delta', toolCallId, toolName, inputText: JSON.stringify(input) }
}

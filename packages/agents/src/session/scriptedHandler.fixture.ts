import type { HandlerStream, HandlerStreamChunk, ModelHandler, ProviderMessage } from '@loomdesk/engine-shared'

type WithoutId<Chunk> = Chunk extends HandlerStreamChunk ? Omit<Chunk, 'id'> : never

/** What a provider sends, piece by piece: text, any chunk, or a promise that holds up the rest. */
export type ScriptedChunks = readonly (string | WithoutId<HandlerStreamChunk> | Promise<unknown>)[]

/** A connection to a model that gives one prepared answer for each request, and keeps the requests. */
export class ScriptedHandler implements ModelHandler {
  readonly requests: { systemPrompt: string; messages: readonly ProviderMessage[]; tools: readonly string[] }[] = []
  isDisposed = false
  readonly #answers: ScriptedChunks[]

  constructor(...answers: ScriptedChunks[]) {
    this.#answers = answers
  }

  createMessage(...[systemPrompt, messages, tools = []]: Parameters<ModelHandler['createMessage']>): HandlerStream {
    this.requests.push({ systemPrompt, messages, tools: tools.map(({ name }) => name) })
    const answer = this.#answers.shift() ?? [fail('The script has ended.')]
    return Object.assign(play(answer), { id: 'scripted' })
  }

  async dispose(): Promise<void> {
    this.isDisposed = true
  }
}

/** A whole tool call. The id only matters where a conversation calls a tool twice. */
export function requestTool(name: string, input: unknown = {}, id = `call_${name}`): ScriptedChunks[number] {
  return { type: 'tool_calls', tool_call: { call_id: id, function: { id, name, arguments: JSON.stringify(input) } } }
}

/** The end of a request that failed. */
export function fail(error: string, status?: number): ScriptedChunks[number] {
  return { type: 'done', success: false, error, status }
}

async function* play(answer: ScriptedChunks): AsyncGenerator<HandlerStreamChunk> {
  for (const piece of answer) {
    if (piece instanceof Promise) await piece
    else if (typeof piece === 'string') yield { type: 'text', id: 'scripted', text: piece }
    else yield { ...piece, id: 'scripted' }
  }
}

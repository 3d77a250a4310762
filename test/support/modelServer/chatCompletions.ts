/*
 * Translates between the chat completions form and the turns and pieces that the rest of the
 * server works with. `readTurns` folds the flat message list into turns and checks signed
 * reasoning on the way. `openAnswer` returns a writer whose closures share two counters, so that
 * all pieces of one call or thought carry the same index; `call` therefore has to come before its
 * `callInput`, and `sign` after its thought.
 */
import { contentText, type JsonObject, listOf, type ModelApi, parseInput, signatureOf, textOf } from './api.ts'
import { addTurn, RequestFault, type Turn } from './conversation.ts'

const FINISH_REASONS = { stop: 'stop', 'tool-calls': 'tool_calls', 'max-tokens': 'length' }

/** What OpenAI-compatible endpoints speak. */
export const chatCompletions: ModelApi = {
  readTurns(body) {
    const turns: Turn[] = []
    for (const message of listOf(body.messages)) {
      const text = contentText(message.content)
      if (message.role === 'user') addTurn(turns, 'user', { text })
      // Each result is a message of its own here. As part of a user turn, neighbouring results
      // join into the one turn after the calls, where `checkToolResults` looks for them.
      if (message.role === 'tool') addTurn(turns, 'user', { results: [{ id: textOf(message.tool_call_id), text }] })
      // Messages of other roles, such as system, leave no turn.
      if (message.role !== 'assistant') continue
      listOf(message.reasoning_details).forEach((detail) => checkReasoning(detail, body.model))
      const calls = listOf(message.tool_calls).map(({ id, function: called }) => {
        const { name, arguments: input } = called as JsonObject
        return { id: textOf(id), name: textOf(name), input: parseInput(input) }
      })
      addTurn(turns, 'assistant', { text, calls })
    }
    return turns
  },

  openAnswer({ body, model, id, send }) {
    const created = Math.floor(Date.now() / 1000)
    const sendChunk = (fields: JsonObject) =>
      send({ id: `chatcmpl-${id}`, object: 'chat.completion.chunk', created, model, ...fields })
    const sendDelta = (delta: JsonObject) => sendChunk({ choices: [{ index: 0, delta, finish_reason: null }] })
    // Raised before use, so the first call has index 0.
    let callIndex = -1
    let thinkingIndex = 0
    const reasoningDetails = (detail: JsonObject) => [{ type: 'reasoning.text', ...detail, index: thinkingIndex }]

    return {
      think: (piece) => sendDelta({ reasoning_content: piece, reasoning_details: reasoningDetails({ text: piece }) }),
      sign(signature) {
        sendDelta({ reasoning_details: reasoningDetails({ signature }) })
        // The signature still belongs to the old index; a second thought gets index 1.
        thinkingIndex += 1
      },
      say: (piece) => sendDelta({ role: 'assistant', content: piece }),
      call(callId, name) {
        callIndex += 1
        // The id and name go out once with empty arguments, to which the client appends the pieces
        // that follow.
        sendDelta({
          tool_calls: [{ index: callIndex, id: callId, type: 'function', function: { name, arguments: '' } }],
        })
      },
      callInput: (piece) => sendDelta({ tool_calls: [{ index: callIndex, function: { arguments: piece } }] }),
      finish(reason, usage) {
        sendChunk({ choices: [{ index: 0, delta: {}, finish_reason: FINISH_REASONS[reason] }] })
        const { include_usage: includeUsage } = (body.stream_options ?? {}) as JsonObject
        // Usage comes in a chunk of its own without choices, and only if the request asked for it.
        if (!includeUsage) return
        sendChunk({
          choices: [],
          usage: {
            prompt_tokens: usage.input,
            completion_tokens: usage.output,
            total_tokens: usage.input + usage.output,
            prompt_tokens_details: { cached_tokens: usage.cacheRead, cache_write_tokens: usage.cacheWrite },
            completion_tokens_details: { reasoning_tokens: usage.reasoning },
          },
        })
      },
      fail: (type, message) => send(chatCompletions.failure(type, message)),
    }
  },

  failure: (type, message) => ({ error: { message, type, param: null, code: null } }),
  lastLine: 'data: [DONE]\n\n',
}

/**
 * Computes the signature again from the text and model. Reasoning that was altered, came from
 * another model or has no signature is refused.
 */
function checkReasoning({ text, signature }: JsonObject, model: unknown): void {
  if (signature !== signatureOf(textOf(text), model))
    throw new RequestFault('Invalid `signature` in `reasoning_details`.')
}

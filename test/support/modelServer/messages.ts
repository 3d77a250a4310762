/*
 * Translates between the server's turns and the `messages` format, whose answers are streams of
 * named events. `readTurns` checks the blocks of a message before it adds them as a turn.
 * `openAnswer` sends `message_start` at once and returns callbacks that share the index and type
 * of the open block. Opening a block closes the one before, and `finish` closes the last before it
 * ends the message.
 */
import { contentText, type JsonObject, listOf, type ModelApi, signatureOf, textOf } from './api.ts'
import { addTurn, RequestFault, type Turn } from './conversation.ts'
import type { TokenUsage } from './script.ts'

const STOP_REASONS = { stop: 'end_turn', 'tool-calls': 'tool_use', 'max-tokens': 'max_tokens' }

/** What Anthropic speaks. */
export const messages: ModelApi = {
  readTurns(body) {
    const turns: Turn[] = []
    for (const { role, content } of listOf(body.messages)) {
      // Plain text becomes a single block, so that the check for empty text and the code below
      // treat both forms alike.
      const blocks = listOf(typeof content === 'string' ? [{ type: 'text', text: content }] : content)
      blocks.forEach((block) => checkBlock(block, body.model))
      const ofType = (type: string) => blocks.filter((block) => block.type === type)
      addTurn(turns, role === 'assistant' ? 'assistant' : 'user', {
        text: contentText(ofType('text')),
        calls: ofType('tool_use').map(({ id, name, input }) => ({ id: textOf(id), name: textOf(name), input })),
        results: ofType('tool_result').map((block) => ({
          id: textOf(block.tool_use_id),
          text: contentText(block.content),
        })),
      })
    }
    return turns
  },

  openAnswer({ body, model, id, usage: promptUsage, send }) {
    const sendEvent = (type: string, fields: JsonObject = {}) => send({ type, ...fields }, type)
    const { type: thinkingType, display } = (body.thinking ?? {}) as JsonObject
    // Thoughts are then announced as a block without text. The client returns that block empty,
    // which decides how `sign` must sign it.
    const keepsThinkingBack = thinkingType === 'adaptive' && display !== 'summarized'

    sendEvent('message_start', {
      message: {
        id: `msg_${id}`,
        type: 'message',
        role: 'assistant',
        model,
        content: [],
        stop_reason: null,
        usage: toUsage({ ...promptUsage, output: 1 }),
      },
    })
    // Raised before a block starts, so the first block has index 0.
    let index = -1
    let openBlock = ''
    const close = () => {
      // Does nothing when no block is open, so callers need not know whether one is.
      if (openBlock) sendEvent('content_block_stop', { index })
      openBlock = ''
    }
    const open = (block: { type: string } & JsonObject) => {
      // Must come before the index is raised, because the stop event has to carry the index of the
      // old block.
      close()
      index += 1
      openBlock = block.type
      sendEvent('content_block_start', { index, content_block: block })
    }
    const sendDelta = (delta: JsonObject) => sendEvent('content_block_delta', { index, delta })

    return {
      think(piece) {
        // Pieces in a row share one block. After `sign` has closed it, the next thought starts a
        // new one.
        if (openBlock !== 'thinking') open({ type: 'thinking', thinking: '', signature: '' })
        if (!keepsThinkingBack) sendDelta({ type: 'thinking_delta', thinking: piece })
      },
      sign(signature) {
        // `checkBlock` later recomputes the signature from the text the client got. For withheld
        // thoughts that text is empty, so the script's own signature would be refused.
        sendDelta({ type: 'signature_delta', signature: keepsThinkingBack ? signatureOf('', model) : signature })
        close()
      },
      say(piece) {
        if (openBlock !== 'text') open({ type: 'text', text: '' })
        sendDelta({ type: 'text_delta', text: piece })
      },
      // Opens a block even when the last one was a call too, so two calls never share an index.
      // The input starts empty and grows by deltas.
      call: (callId, name) => open({ type: 'tool_use', id: callId, name, input: {} }),
      callInput: (piece) => sendDelta({ type: 'input_json_delta', partial_json: piece }),
      search(searchId, query) {
        open({ type: 'server_tool_use', id: searchId, name: 'web_search', input: {} })
        sendDelta({ type: 'input_json_delta', partial_json: JSON.stringify({ query }) })
        // Also closes the block of the query. The result block stays open until the next block or
        // `finish`.
        open({ type: 'web_search_tool_result', tool_use_id: searchId, content: [] })
      },
      finish(reason, usage) {
        close()
        const delta = { stop_reason: STOP_REASONS[reason], stop_sequence: null }
        sendEvent('message_delta', { delta, usage: toUsage(usage) })
        sendEvent('message_stop')
      },
      fail: (type, message) => send(messages.failure(type, message), 'error'),
    }
  },

  failure: (type, message) => ({ type: 'error', error: { type, message } }),
}

/** Here cached tokens stand beside the others, not among them. */
function toUsage({ input, cacheRead, cacheWrite, output, reasoning }: TokenUsage): JsonObject {
  // With input 100, 60 read and 30 written, `input_tokens` is 10. The floor of 0 holds when the
  // cached counts add up to more than the input.
  return {
    input_tokens: Math.max(0, input - cacheRead - cacheWrite),
    cache_read_input_tokens: cacheRead,
    cache_creation_input_tokens: cacheWrite,
    output_tokens: output,
    output_tokens_details: { thinking_tokens: reasoning },
  }
}

function checkBlock({ type, text, thinking, signature }: JsonObject, model: unknown): void {
  if (type === 'text' && !textOf(text).trim()) throw new RequestFault('messages: text content blocks must be non-empty')
  // The signature depends on text and model, so an edited thought, or one sent to another model,
  // is refused.
  if (type === 'thinking' && signature !== signatureOf(textOf(thinking), model)) {
    throw new RequestFault('messages: Invalid `signature` in `thinking` block')
  }
}

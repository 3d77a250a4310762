import { contentText, type JsonObject, listOf, type ModelApi, parseInput, signatureOf, textOf } from './api.ts'
import { addTurn, RequestFault, type Turn } from './conversation.ts'

/** What OpenAI itself speaks. */
export const responses: ModelApi = {
  readTurns(body, account = '') {
    const turns: Turn[] = []
    const input = typeof body.input === 'string' ? [{ role: 'user', content: body.input }] : body.input
    for (const item of listOf(input)) {
      const text = contentText(item.content)
      if (item.role === 'user' || item.role === 'assistant') addTurn(turns, item.role, { text })
      if (item.type === 'reasoning') checkReasoning(item, `${textOf(body.model)}${account}`)
      if (item.type === 'function_call') {
        const call = { id: textOf(item.call_id), name: textOf(item.name), input: parseInput(item.arguments) }
        addTurn(turns, 'assistant', { calls: [call] })
      }
      if (item.type === 'function_call_output') {
        addTurn(turns, 'user', { results: [{ id: textOf(item.call_id), text: contentText(item.output) }] })
      }
      if (item.type === 'item_reference') throw new RequestFault(`Item with id '${textOf(item.id)}' not found.`)
    }
    return turns
  },

  openAnswer({ model, id, send }) {
    const response = { id: `resp_${id}`, object: 'response', created_at: Math.floor(Date.now() / 1000), model }
    let sequence = 0
    const sendEvent = (type: string, fields: JsonObject) =>
      send({ type, sequence_number: (sequence += 1), ...fields }, type)

    sendEvent('response.created', { response: { ...response, status: 'in_progress' } })
    let outputIndex = -1
    let item: ({ type: string; id: string } & JsonObject) | undefined
    let written = ''
    let paragraph = 0
    const close = (fields: JsonObject = {}) => {
      if (!item) return
      const done = { ...item, ...finishedFields(item.type, written), ...fields, status: 'completed' }
      sendEvent('response.output_item.done', { output_index: outputIndex, item: done })
      item = undefined
    }
    const open = (type: string, fields: JsonObject) => {
      close()
      outputIndex += 1
      written = ''
      item = { type, id: `${type}_${id}_${outputIndex}`, ...fields }
      sendEvent('response.output_item.added', { output_index: outputIndex, item })
    }
    const sendPiece = (type: string, piece: string, fields: JsonObject = {}) => {
      written += piece
      sendEvent(type, { item_id: item?.id, output_index: outputIndex, delta: piece, ...fields })
    }
    const sendParagraphEvent = (event: 'added' | 'done') =>
      sendEvent(`response.reasoning_summary_part.${event}`, { item_id: item?.id, summary_index: paragraph })

    return {
      think(piece) {
        const isFirst = item?.type !== 'reasoning'
        if (isFirst) open('reasoning', { summary: [], encrypted_content: '' })
        if (isFirst || written.endsWith('\n\n')) {
          if (!isFirst) sendParagraphEvent('done')
          paragraph = isFirst ? 0 : paragraph + 1
          sendParagraphEvent('added')
        }
        written += piece
        const delta = piece.replace(/\n\n$/, '')
        sendEvent('response.reasoning_summary_text.delta', { item_id: item?.id, summary_index: paragraph, delta })
      },
      sign(signature) {
        sendParagraphEvent('done')
        close({ encrypted_content: signature })
      },
      say(piece) {
        if (item?.type !== 'message') open('message', { role: 'assistant', content: [] })
        sendPiece('response.output_text.delta', piece, { content_index: 0 })
      },
      call: (callId, name) => open('function_call', { call_id: callId, name, arguments: '' }),
      callInput: (piece) => sendPiece('response.function_call_arguments.delta', piece),
      finish(reason, usage) {
        close()
        const isWhole = reason !== 'max-tokens'
        sendEvent(isWhole ? 'response.completed' : 'response.incomplete', {
          response: {
            ...response,
            status: isWhole ? 'completed' : 'incomplete',
            incomplete_details: isWhole ? null : { reason: 'max_output_tokens' },
            usage: {
              input_tokens: usage.input,
              input_tokens_details: { cached_tokens: usage.cacheRead },
              output_tokens: usage.output,
              output_tokens_details: { reasoning_tokens: usage.reasoning },
              total_tokens: usage.input + usage.output,
            },
          },
        })
      },
      fail(type, message, error) {
        const failed = { ...response, status: 'failed', error: { code: type, message, ...error } }
        sendEvent('response.failed', { response: failed })
      },
    }
  },

  failure: (type, message) => ({ error: { message, type, param: null, code: null } }),
}

function finishedFields(type: string, written: string): JsonObject {
  if (type === 'function_call') return { arguments: written }
  if (type === 'message') return { content: [{ type: 'output_text', text: written, annotations: [] }] }
  return { summary: [{ type: 'summary_text', text: written }] }
}

function checkReasoning({ summary, encrypted_content: signature }: JsonObject, model: unknown): void {
  const paragraphs = listOf(summary).map(({ text }) => textOf(text).trim())
  if (signature !== signatureOf(paragraphs.join('\n\n'), model)) {
    throw new RequestFault('The encrypted content could not be verified.')
  }
}

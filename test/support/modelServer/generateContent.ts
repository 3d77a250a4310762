/*
 * Translates between the turns that the server works with and the JSON of `generateContent`.
 * `readTurns` goes through the request's `contents`, checks the signature on a message's first
 * call and adds the turns in order. `openAnswer` returns callbacks that share one pending call,
 * which is sent when text, another call or the end follows. `signCall` serves both directions, so
 * a signature sent in an answer is the one expected when that call comes back.
 */
import { isRecord } from '@loomdesk/engine-shared'
import { type JsonObject, listOf, type ModelApi, parseInput, signatureOf, textOf } from './api.ts'
import { addTurn, RequestFault, type Turn } from './conversation.ts'
import type { TokenUsage } from './script.ts'

const FINISH_REASONS = { stop: 'STOP', 'tool-calls': 'STOP', 'max-tokens': 'MAX_TOKENS' }

/** What Google speaks. */
export const generateContent: ModelApi = {
  readTurns(body) {
    const turns: Turn[] = []
    for (const { role, parts } of listOf(body.contents)) {
      const called = fieldsOf(parts, 'functionCall')
      // Checks just the first call, because `openAnswer` signs no other call of the same answer.
      if (called[0]) checkSignature(listOf(parts), called[0], body.model)
      addTurn(turns, role === 'model' ? 'assistant' : 'user', {
        text: listOf(parts)
          .filter(({ thought }) => !thought)
          .map(({ text }) => textOf(text))
          .filter(Boolean)
          .join('\n'),
        calls: called.map(({ id, name, args }) => ({ id: textOf(id), name: textOf(name), input: args })),
        results: fieldsOf(parts, 'functionResponse').map(({ id, response }) => {
          // A string is taken as it is and other content as JSON: `{ a: 1 }` becomes `{"a":1}`,
          // and a missing content becomes a pair of quotes.
          const content = isRecord(response) ? response.content : undefined
          return { id: textOf(id), text: typeof content === 'string' ? content : JSON.stringify(content ?? '') }
        }),
      })
    }
    return turns
  },

  openAnswer({ model, id, send }) {
    const sendParts = (parts: JsonObject[], fields: JsonObject = {}) =>
      send({
        candidates: [{ content: { role: 'model', parts }, index: 0, ...fields }],
        modelVersion: model,
        responseId: id,
      })
    // The call whose input is still arriving. It must pass through `close` before other output, or
    // it would be sent too late or overwritten.
    let call: { id: string; name: string; args: string } | undefined
    let isSigned = false
    // A call comes as a whole, and the first one of an answer is signed.
    const close = () => {
      if (!call) return
      // Parsed here and not in `callInput`, since a piece of the input need not be valid JSON by
      // itself.
      const functionCall = { ...call, args: parseInput(call.args) }
      sendParts([{ functionCall, ...(!isSigned && { thoughtSignature: signCall(functionCall, model) }) }])
      isSigned = true
      call = undefined
    }
    return {
      think: (piece) => sendParts([{ text: piece, thought: true }]),
      // Sends nothing, since the signature travels with the first call.
      sign() {},
      say(piece) {
        close()
        sendParts([{ text: piece }])
      },
      call(callId, name) {
        close()
        call = { id: callId, name, args: '' }
      },
      callInput(piece) {
        if (call) call.args += piece
      },
      finish(reason, usage) {
        // Without this, an answer that ends with a call would lose it.
        close()
        send({
          candidates: [{ content: { role: 'model', parts: [{ text: '' }] }, finishReason: FINISH_REASONS[reason] }],
          usageMetadata: toUsage(usage),
        })
      },
      fail: (type, message) => send(generateContent.failure(type, message)),
    }
  },

  failure: (type, message) => ({
    error: {
      code: 400,
      message,
      status: 'INVALID_ARGUMENT',
      details: /API key/.test(message) ? [{ reason: 'API_KEY_INVALID', domain: 'googleapis.com' }] : [],
    },
  }),
}

function toUsage({ input, cacheRead, output, reasoning }: TokenUsage): JsonObject {
  // `output` includes the reasoning, which is reported apart here. With input 100, output 50 and
  // reasoning 20, the candidates count 30, the thoughts 20 and the total 150.
  return {
    promptTokenCount: input,
    cachedContentTokenCount: cacheRead,
    candidatesTokenCount: output - reasoning,
    thoughtsTokenCount: reasoning,
    totalTokenCount: input + output,
  }
}

function fieldsOf(parts: unknown, name: string): JsonObject[] {
  return listOf(listOf(parts).map((part) => part[name]))
}

function signCall({ name, args }: JsonObject, model: unknown): string {
  // The id is left out, so a client may change it. Another name, other arguments or another order
  // of their keys gives a different signature.
  return signatureOf(JSON.stringify([name, args]), model)
}

function checkSignature(parts: readonly JsonObject[], call: JsonObject, model: unknown): void {
  // Compares by identity, so `call` must be the very object inside `parts`, not a copy.
  const signature = parts.find(({ functionCall }) => functionCall === call)?.thoughtSignature
  // Older models do without, and calls of other models may say that they have none.
  if (/gemini-2/.test(textOf(model)) && signature === undefined) return
  if (signature === signCall(call, model) || signature === 'skip_thought_signature_validator') return
  throw new RequestFault(`Function call is missing a thought_signature in functionCall parts: ${textOf(call.name)}`)
}

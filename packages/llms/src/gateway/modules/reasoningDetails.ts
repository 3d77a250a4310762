import type { JSONArray, LanguageModelV3Message, LanguageModelV3Middleware } from '@ai-sdk/provider'
import { isRecord } from '@loomdesk/engine-shared'
import type { MetadataExtractor } from '@ai-sdk/openai-compatible'

// Endpoints that serve many makers' models send signatures and encrypted reasoning as "reasoning_details", a list that
// stands beside a message's text. Some models refuse to go on after a tool call unless they see it again.

/** Hands over the reasoning details of an answer as they arrive. */
export function readReasoningDetails(onDetails: (details: readonly unknown[]) => void): MetadataExtractor {
  return {
    extractMetadata: async () => undefined,
    createStreamExtractor: () => ({
      processChunk(chunk) {
        const choices = isRecord(chunk) && Array.isArray(chunk.choices) ? chunk.choices : []
        const details: unknown = choices[0]?.delta?.reasoning_details
        if (Array.isArray(details)) onDetails(details)
      },
      buildMetadata: () => undefined,
    }),
  }
}

/** Joins the pieces of streamed details: those of the same kind and index are one. */
export function joinReasoningDetails(pieces: readonly unknown[]): unknown[] {
  const joined: Record<string, unknown>[] = []
  for (const piece of pieces) {
    if (!isRecord(piece)) continue
    const last = joined.at(-1)
    if (last && last.type === piece.type && last.index === piece.index) {
      for (const [name, value] of Object.entries(piece)) {
        const isText = ['text', 'summary', 'data'].includes(name) && typeof value === 'string'
        if (value !== null) last[name] = isText ? `${(last[name] as string | undefined) ?? ''}${value}` : value
      }
    } else {
      joined.push({ ...piece })
    }
  }
  return joined
}

/** Puts the details that stand with the reasoning of a message where the endpoint looks for them. */
export const returnReasoningDetails: LanguageModelV3Middleware = {
  specificationVersion: 'v3',
  async transformParams({ params }) {
    return { ...params, prompt: params.prompt.map(withReasoningDetails) }
  },
}

function withReasoningDetails(message: LanguageModelV3Message): LanguageModelV3Message {
  if (message.role !== 'assistant') return message
  const pieces = message.content.flatMap((part) => {
    const found = part.type === 'reasoning' ? part.providerOptions?.openaiCompatible?.reasoning_details : undefined
    return Array.isArray(found) ? found : []
  })
  // One thought may have come in pieces that stand with different parts. Its signature only fits the whole.
  const details = joinReasoningDetails(pieces) as JSONArray
  if (details.length === 0) return message
  const { providerOptions } = message
  return {
    ...message,
    providerOptions: {
      ...providerOptions,
      openaiCompatible: { ...providerOptions?.openaiCompatible, reasoning_details: details },
    },
  }
}

/*
 * Asks a provider's model one question and gathers its streamed answer into one text. Each
 * question gets a handler of its own, because the abort signal is bound to it when it is created.
 */
import { createHandlerAsync } from '@loomdesk/engine-llms'
import type { ProviderConfig } from '@loomdesk/engine-shared'

export interface ContinuityQuestion {
  systemPrompt: string
  userPrompt: string
  signal: AbortSignal
}

/** Has the model of a connection write the accounts of sessions. */
export function createProviderContinuityModel(connection: ProviderConfig) {
  return async ({ systemPrompt, userPrompt, signal }: ContinuityQuestion): Promise<string> => {
    const handler = await createHandlerAsync({ ...connection, abortSignal: signal })
    try {
      let text = ''
      for await (const chunk of handler.createMessage(systemPrompt, [{ role: 'user', content: userPrompt }])) {
        // Throwing here discards the text so far, so half an answer is never returned as a whole
        // one.
        if (signal.aborted) throw new Error('continuity extraction aborted')
        if (chunk.type === 'text') text += chunk.text
        if (chunk.type === 'done' && !chunk.success) throw new Error(chunk.error)
      }
      return text
    } finally {
      // Runs after failures and aborts too.
      await handler.dispose?.()
    }
  }
}

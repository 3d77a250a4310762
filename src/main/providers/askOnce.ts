import { createHandlerAsync } from '@loomdesk/engine-llms'
import { formatError, type ProviderConfig } from '@loomdesk/engine-shared'
import type { ModelConnection, ProviderStore } from './providerStore.ts'

const DEFAULT_TIMEOUT_MS = 90_000

export interface Question {
  systemPrompt: string
  userPrompt: string
  /** The id of a provider record. */
  providerId: string
  modelId: string
  /** False where the answer is not worth a long thought. */
  thinking?: boolean
  timeoutMs?: number
  signal?: AbortSignal
}

export class AskOnceError extends Error {
  override readonly name = 'AskOnceError'
  readonly code: 'no-auxiliary-model' | 'provider-unavailable' | 'timeout' | 'aborted' | 'model-error'

  constructor(code: AskOnceError['code'], message: string, options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }
}

/** Asks a model one question outside any session. Answers the whole text, never a part of it. */
export async function askOnce(providers: ProviderStore, question: Question): Promise<string> {
  const { thinking, timeoutMs = DEFAULT_TIMEOUT_MS, signal } = question
  const { capabilities: _, ...connection } = connect(providers, question)
  const limit = AbortSignal.timeout(timeoutMs)
  const abortSignal = signal ? AbortSignal.any([signal, limit]) : limit
  try {
    const answer = await readAnswer({ ...connection, thinking, abortSignal }, question)
    abortSignal.throwIfAborted()
    if (answer.trim() === '') throw new Error('The model answered nothing.')
    return answer
  } catch (error) {
    if (signal?.aborted) throw new AskOnceError('aborted', 'The question was withdrawn.', { cause: error })
    if (limit.aborted) {
      throw new AskOnceError('timeout', `The model did not answer within ${timeoutMs} ms.`, { cause: error })
    }
    throw new AskOnceError('model-error', formatError(error), { cause: error })
  }
}

function connect(providers: ProviderStore, { providerId, modelId }: Question): ModelConnection {
  try {
    return providers.connect({ providerId, modelId })
  } catch (error) {
    throw new AskOnceError('provider-unavailable', formatError(error), { cause: error })
  }
}

async function readAnswer(config: ProviderConfig, { systemPrompt, userPrompt }: Question): Promise<string> {
  const handler = await createHandlerAsync(config)
  try {
    let answer = ''
    for await (const chunk of handler.createMessage(systemPrompt, [{ role: 'user', content: userPrompt }])) {
      if (chunk.type === 'text') answer += chunk.text
      if (chunk.type === 'done' && !chunk.success) throw new Error(chunk.error)
    }
    return answer
  } finally {
    await handler.dispose?.()
  }
}

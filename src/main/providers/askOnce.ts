import { createHandlerAsync } from '@loomdesk/engine-llms'
import { formatError, type ImageBlock, type ProviderConfig, type UsageReport } from '@loomdesk/engine-shared'
import type { ModelConnection, ProviderStore } from './providerStore.ts'
import type { TokenUse } from '@loomdesk/ipc/areas/session'
import { describeUse } from './turnCost.ts'

const DEFAULT_TIMEOUT_MS = 90_000

export interface Question {
  systemPrompt: string
  userPrompt: string
  images?: readonly ImageBlock[]
  /** The id of a provider record. */
  providerId: string
  modelId: string
  /** Has the model answer with one JSON value, where its service can hold it to that. */
  responseFormat?: 'json'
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

interface Answer {
  text: string
  use: TokenUse
}

/** Asks a model one question outside any session. Answers the whole text, never a part of it, and what somebody has to pay. */
export async function askOnce(providers: ProviderStore, question: Question): Promise<Answer> {
  const { responseFormat, thinking, timeoutMs = DEFAULT_TIMEOUT_MS, signal } = question
  const { capabilities: _, ...connection } = connect(providers, question)
  const limit = AbortSignal.timeout(timeoutMs)
  const abortSignal = signal ? AbortSignal.any([signal, limit]) : limit
  try {
    const config = { ...connection, thinking, abortSignal }
    const { text, usage } = await readAnswer({ ...config, responseFormat }, question).catch((error: unknown) => {
      // Some servers of one's own refuse the format as such. The prompt asks for JSON as well.
      if (responseFormat && formatError(error).includes('response_format')) return readAnswer(config, question)
      throw error
    })
    abortSignal.throwIfAborted()
    if (text.trim() === '') throw new Error('The model answered nothing.')
    return { text, use: describeUse(providers, question, usage ?? {}) }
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

async function readAnswer(config: ProviderConfig, { systemPrompt, userPrompt, images = [] }: Question) {
  const content = [{ type: 'text' as const, text: userPrompt }, ...images]
  const handler = await createHandlerAsync(config)
  try {
    let text = ''
    let usage: UsageReport | undefined
    for await (const chunk of handler.createMessage(systemPrompt, [{ role: 'user', content }])) {
      if (chunk.type === 'text') text += chunk.text
      if (chunk.type === 'usage') usage = chunk
      if (chunk.type === 'done' && !chunk.success) throw new Error(chunk.error)
    }
    return { text, usage }
  } finally {
    await handler.dispose?.()
  }
}

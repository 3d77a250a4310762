import type {
  AgentModel,
  AgentModelEvent,
  AgentModelRequest,
  FinishEvent,
  StructuredError,
} from '@loomdesk/engine-shared'
import type { CredentialRefresh } from './authRefreshCoordinator.ts'
import { httpStatus, normalizeProviderError } from './providerFailure.ts'
import type { ReliabilityTarget } from './reliabilityError.ts'
import { ReliabilityExecutor } from './reliabilityExecutor.ts'
import type { Criticality } from './retryPolicy.ts'

export interface ReliableModelOptions extends Partial<ReliabilityTarget> {
  providerId: string
  modelId: string
  /** "foreground" when absent. */
  criticality?: Criticality
  /** Several models may share one, and with it what is known of their providers. */
  executor?: ReliabilityExecutor
  /** Called when the provider refuses the credentials, before the same request is made once more. */
  refreshCredentials?: CredentialRefresh
  /** Whose credentials they are, where several people use one provider. */
  credentialsId?: string
  /** Tells that a request failed and will be made again after the delay. */
  onRetryAttempt?: (attempt: number, maxAttempts: number, delayMs: number, error: StructuredError) => void
}

/** Makes requests again that failed before anything of their answer arrived. An answer that has begun is passed on. */
export function wrapAgentModelWithReliability(model: AgentModel, options: ReliableModelOptions): Required<AgentModel> {
  const { providerId, modelId, effort = '', capabilities = [], criticality = 'foreground' } = options
  const { onRetryAttempt, refreshCredentials, credentialsId } = options
  const executor = options.executor ?? new ReliabilityExecutor()

  return {
    async *stream(request) {
      const { signal } = request
      let answer: StartedStream
      try {
        answer = await executor.execute({
          criticality,
          target: { providerId, modelId, effort, capabilities },
          signal,
          refreshCredentials,
          credentialsId,
          operation: () => beginStream(model, request),
          onEvent: (event) => {
            if (event.type !== 'retry_scheduled') return
            const { attempt, maxAttempts, error } = event.attempt
            onRetryAttempt?.(attempt, maxAttempts, event.delayMs, error)
          },
        })
      } catch (error) {
        const failure = normalizeProviderError(error)
        yield {
          type: 'finish',
          reason: signal?.aborted ? 'aborted' : 'error',
          error: failure.message,
          status: httpStatus(failure),
          retryAfterMs: failure.retryAfterMs,
        }
        return
      }

      const { iterator, first } = answer
      try {
        if (first) yield first
        for (let next = await iterator.next(); !next.done; next = await iterator.next()) yield next.value
      } finally {
        await iterator.return?.()
      }
    },

    async dispose() {
      await model.dispose?.()
    },
  }
}

interface StartedStream {
  iterator: AsyncIterator<AgentModelEvent>
  /** Absent when the answer is empty. */
  first?: AgentModelEvent
}

/** Waits for the first event of an answer. A request that failed before is thrown as an error. */
async function beginStream(model: AgentModel, request: AgentModelRequest): Promise<StartedStream> {
  const iterator = model.stream(request)[Symbol.asyncIterator]()
  const { done, value: first } = await iterator.next()
  if (done) return { iterator }
  if (!isErrorFinish(first)) return { iterator, first }
  await iterator.return?.()
  throw finishReasonToErrorForRetry(first)
}

function isErrorFinish(event: AgentModelEvent): event is FinishEvent {
  return event.type === 'finish' && event.reason === 'error'
}

/** Keeps what the retry rules look at. */
function finishReasonToErrorForRetry({
  error = 'The model gave no answer.',
  status,
  retryAfterMs,
}: FinishEvent): Error {
  return Object.assign(new Error(error), { status, retryAfterMs })
}

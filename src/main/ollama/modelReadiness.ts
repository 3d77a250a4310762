import { type AgentModelRequest, estimateRequestInputTokens } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import type { ModelLoading } from '@loomdesk/ipc/areas/ollama'
import type { ServiceBase } from '../service/index.ts'
import type { ProviderStore } from '../providers/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import type { OllamaService } from './ollamaService.ts'

/** After how long people read that a model is loaded. One that is in memory answers faster. */
const TELLING_WAIT_MS = 300
/** Room for an answer, without which a request is not worth sending. */
const ANSWER_TOKENS = 1_024

interface Needs extends Pick<ServiceBase, 'broadcast' | 'log' | 'now'> {
  service: Pick<OllamaService, 'prepare'>
  modelsChanged(change: { providerId: string }): void
  providers: ProviderStore
  sessions: Pick<SessionManager, 'store'>
}

interface ModelChoice {
  providerId: string
  modelId: string
}

interface Waiting {
  done: Promise<void>
  stopping: AbortController
  loading?: ModelLoading
}

/**
 * Has the model of a session in memory before a message goes out. Only then its server says how much of a conversation the
 * model can read, and it would cut whatever is longer without a word.
 */
export class ModelReadiness {
  readonly #needs: Needs
  readonly #waiting = new Map<string, Waiting>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Fails when somebody stops the session meanwhile. */
  async ready(sessionId: string): Promise<void> {
    const { providerId = '', modelId = '' } = this.#needs.sessions.store.requireRecord(sessionId)
    const choice = { providerId, modelId }
    const providerName = this.#findServer(choice)
    if (providerName === undefined) return
    let waiting = this.#waiting.get(sessionId)
    if (!waiting) {
      const stopping = new AbortController()
      const begun: Waiting = { stopping, done: Promise.resolve() }
      this.#waiting.set(sessionId, begun)
      begun.done = this.#follow(sessionId, { ...choice, providerName }, begun)
      waiting = begun
    }
    await waiting.done
  }

  /** Refuses a request of which not even the beginning fits, and says what to do. Otherwise the conversation is summed up. */
  checkRequest(sessionId: string, { systemPrompt, tools, messages }: AgentModelRequest): void {
    const { providerId = '', modelId: model = '' } = this.#needs.sessions.store.requireRecord(sessionId)
    const { servedModelContextWindows = {}, name: server } = this.#needs.providers.getProviderRecord(providerId) ?? {}
    const tokens = servedModelContextWindows[model]
    if (tokens === undefined) return
    const newest = messages.findLast(({ role }) => role === 'user')
    const request = { systemPrompt, tools, messages: newest ? [newest] : [] }
    const needed = estimateRequestInputTokens(request) + ANSWER_TOKENS
    if (needed <= tokens) return
    const message = `${server} lets ${model} read only ${tokens} tokens, and this message needs ${needed}. Start the server with OLLAMA_CONTEXT_LENGTH=32768 or more, then send it again.`
    const params = { server, model, tokens, needed }
    throw localizedError(message, 'ollamaRefusal.windowTooSmall', params, { failureKind: 'window' })
  }

  find(sessionId: string): ModelLoading | null {
    return this.#waiting.get(sessionId)?.loading ?? null
  }

  stop(sessionId: string): void {
    const message = 'The session was stopped before its agent got the message.'
    this.#waiting.get(sessionId)?.stopping.abort(localizedError(message, 'sessionRefusal.stopped'))
  }

  dispose(): void {
    for (const sessionId of this.#waiting.keys()) this.stop(sessionId)
  }

  /** Has a model in memory for an agent that works without a session of its own. */
  async readyModel(choice: ModelChoice, signal: AbortSignal): Promise<void> {
    if (this.#findServer(choice) === undefined) return
    const { log, modelsChanged, providers, service } = this.#needs
    const { providerId, modelId } = choice
    try {
      const { isNew, contextLength } = await service.prepare(providerId, modelId, signal)
      const hasOtherWindow = await providers.setServedWindow(providerId, modelId, contextLength)
      if (isNew || hasOtherWindow) modelsChanged({ providerId })
    } catch (error) {
      signal.throwIfAborted()
      // The message goes out all the same: whatever is wrong, the conversation then tells it in the usual way.
      log.debug({ err: error, providerId, modelId }, 'A model could not be loaded before a message')
    }
  }

  /** Answers the name of the server that runs the model. What runs elsewhere is never in its memory. */
  #findServer({ providerId, modelId }: ModelChoice): string | undefined {
    const record = this.#needs.providers.getProviderRecord(providerId)
    return record?.type === 'ollama' && !record.reportedModelHosts?.[modelId] ? record.name : undefined
  }

  /** Tells people who read the session what it waits for. */
  async #follow(
    sessionId: string,
    { providerName, ...choice }: ModelChoice & { providerName: string },
    waiting: Waiting,
  ): Promise<void> {
    const { broadcast, now } = this.#needs
    const tell = (loading: ModelLoading | null) =>
      broadcast({ kind: 'ollama-loading', sessionId, payload: { loading } })
    const startedAt = now()
    const telling = setTimeout(() => {
      waiting.loading = { model: choice.modelId, providerName, startedAt }
      tell(waiting.loading)
    }, TELLING_WAIT_MS)
    try {
      await this.readyModel(choice, waiting.stopping.signal)
    } finally {
      clearTimeout(telling)
      this.#waiting.delete(sessionId)
      if (waiting.loading) tell(null)
    }
  }
}

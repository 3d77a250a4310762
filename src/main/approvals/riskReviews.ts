import { findRootSession, formatError, replaceFields, type ToolCallFacts } from '@loomdesk/engine-shared'
import type { ApprovalExplanation, ClassifierStatus } from '@loomdesk/ipc/areas/approval'
import { auxiliaryRiskClassifier } from '@loomdesk/ipc/areas/permission'
import type { ConfigStore, Logger } from '../platform/index.ts'
import type { ClassifierQuestion } from './riskClassifier.ts'
import type { TokenUse } from '@loomdesk/ipc/areas/session'

/** How often in a row a model may fail before it is asked no more. */
const PATIENCE = 3

export interface ReviewedCall {
  toolName: string
  input: unknown
  facts: ToolCallFacts
  explanation: ApprovalExplanation
}

interface Model {
  /** The id of a provider record. */
  providerId: string
  modelId: string
}

export interface ReviewNeeds {
  config: ConfigStore
  log: Pick<Logger, 'debug'>
  models: {
    /** Asks the model that the person has chosen for such work, else the named one. */
    askHelper(question: ClassifierQuestion & Model & { signal?: AbortSignal }): Promise<{ text: string; use: TokenUse }>
    findHelper(): Model | undefined
  }
  /** Lists the known secrets, which no model gets to read. */
  listSecrets(): readonly string[]
  getSession(sessionId: string): { providerId?: string | undefined; modelId?: string | undefined }
  /** Adds to what the session has cost. */
  charge(sessionId: string, use: TokenUse): Promise<void>
}

type Review = { verdict: 'allow' | 'restrict' } | { error: unknown }

/** Has a model look at what nothing but a session's mode allows. That can make the mode stricter, never freer. */
export class RiskReviews {
  readonly #needs: ReviewNeeds
  /** What a run's next calls came to, while those before them still waited. */
  readonly #early = new WeakMap<AbortSignal, Map<string, Promise<Review>>>()
  /** The failures in a row by session, with the model that failed. */
  readonly #failures = new Map<string, { model: string; count: number }>()

  constructor(needs: ReviewNeeds) {
    this.#needs = needs
  }

  get isOn(): boolean {
    try {
      return this.#needs.config.get(auxiliaryRiskClassifier)
    } catch {
      // The setting cannot be read, so the stricter choice counts.
      return true
    }
  }

  /**
   * Answers why a person has to decide, or nothing when the call may run. The calls that follow in the same answer are looked
   * at meanwhile.
   */
  async review(
    sessionId: string,
    call: ReviewedCall,
    { signal, listFollowing }: { signal?: AbortSignal | undefined; listFollowing(): readonly ReviewedCall[] },
  ): Promise<ClassifierStatus | undefined> {
    const rootId = findRootSession(sessionId)
    if (this.#isResting(rootId)) return 'paused'
    const review = await this.#begin(rootId, call, signal, listFollowing)
    signal?.throwIfAborted()
    if ('verdict' in review) {
      this.#failures.delete(rootId)
      return review.verdict === 'allow' ? undefined : 'restricted'
    }
    const { toolName } = call
    this.#needs.log.debug({ err: review.error, sessionId, toolName }, 'A call could not be classified')
    const model = this.#nameModel(rootId)
    const failed = this.#failures.get(rootId)
    this.#failures.set(rootId, { model, count: failed?.model === model ? failed.count + 1 : 1 })
    return this.#isResting(rootId) ? 'paused' : 'failed'
  }

  /**
   * Whether the model has failed so often that it is not asked until another one is chosen. Each question would hold up
   * the agent.
   */
  #isResting(rootId: string): boolean {
    const failed = this.#failures.get(rootId)
    return failed !== undefined && failed.count >= PATIENCE && failed.model === this.#nameModel(rootId)
  }

  #begin(
    rootId: string,
    call: ReviewedCall,
    signal: AbortSignal | undefined,
    listFollowing: () => readonly ReviewedCall[],
  ): Promise<Review> {
    // Only a run that can end takes what was begun for it along.
    if (!signal) return this.#ask(rootId, call)
    const early = this.#early.get(signal) ?? new Map<string, Promise<Review>>()
    this.#early.set(signal, early)
    const begun = early.get(keyOf(call))
    early.delete(keyOf(call))
    if (begun) return begun
    const review = this.#ask(rootId, call, signal)
    for (const next of listFollowing()) {
      const key = keyOf(next)
      if (!early.has(key)) early.set(key, this.#ask(rootId, next, signal))
    }
    return review
  }

  async #ask(rootId: string, call: ReviewedCall, signal?: AbortSignal): Promise<Review> {
    const { models, listSecrets, getSession, charge, log } = this.#needs
    const { toolName, input, facts, explanation } = call
    const { riskCategory, reasonCode } = explanation
    const { secretFields = [], commands } = facts
    try {
      const { createAuxiliaryApprovalClassifier } = await import('./riskClassifier.ts')
      const classifier = createAuxiliaryApprovalClassifier({
        listSecrets,
        async ask(question) {
          const { providerId = '', modelId = '' } = getSession(rootId)
          const answer = await models.askHelper({ ...question, providerId, modelId, ...(signal && { signal }) })
          await charge(rootId, answer.use)
          return answer
        },
      })
      const { verdict, evidence } = await classifier.classify({
        toolName,
        toolInput: replaceFields(input, secretFields, () => '[secret]'),
        command: commands[0]?.command,
        riskCategory,
        reasonCode,
      })
      log.debug({ sessionId: rootId, toolName, verdict, ...evidence }, 'A model has classified a call')
      return { verdict }
    } catch (error) {
      return { error }
    }
  }

  #nameModel(rootId: string): string {
    try {
      const { providerId, modelId } = this.#needs.models.findHelper() ?? this.#needs.getSession(rootId)
      return JSON.stringify([providerId, modelId])
    } catch (error) {
      // The choice is damaged, which the question itself fails by.
      return formatError(error)
    }
  }
}

function keyOf({ toolName, input }: ReviewedCall): string {
  return JSON.stringify([toolName, input])
}

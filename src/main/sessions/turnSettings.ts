import { localizedError, type ChannelRequest } from '@loomdesk/ipc'
import type { ModelOption } from '@loomdesk/ipc/areas/provider'
import type { EffortSelection } from '@loomdesk/ipc/areas/session'
import { clampSelection } from '../../shared/effortScale.ts'
import { engineIdForRecord, hasOwnModels, resolveProviderCapabilities } from '../providers/index.ts'
import type { SessionAccess } from './access/sessionAccess.ts'
import { buildConfig } from './engineStart.ts'
import type { Compactions } from './compactions.ts'
import type { SessionChanges } from './sessionChanges.ts'
import type { SessionActivity } from './sessionActivity.ts'
import { type SessionCreation, unknownModelError } from './sessionCreation.ts'
import type { SessionEngines } from './sessionEngines.ts'
import type { SessionRecord } from './sessionRecord.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionFields, SessionStore } from './sessionStore.ts'
import type { SubjectTools } from './subjectTools.ts'
import { getText } from './texts.ts'

interface Needs extends SessionServices {
  store: SessionStore
  changes: SessionChanges
  access: SessionAccess
  engines: SessionEngines
  activity: SessionActivity
  creation: SessionCreation
  compactions: Compactions
  subjectTools: SubjectTools
}

/** What a person chooses for the next turns of a session. A running turn goes on as it began. */
export class TurnSettings {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  setModel({ sessionId, providerId, modelId }: ChannelRequest<'session:setModel'>): Promise<void> {
    return this.#needs.access.change(sessionId, async () => {
      if (!isAmong(this.#needs.providers.listModelOptions(), { providerId, modelId })) {
        throw unknownModelError({ providerId, modelId })
      }
      await this.#changeModel(sessionId, { providerId, modelId })
    })
  }

  /** A field that the selection lacks is left to the model again. */
  setEffort(sessionId: string, { thinking, reasoningEffort }: EffortSelection): Promise<void> {
    return this.#needs.access.change(sessionId, async () => {
      this.#checkEffort(this.#needs.store.requireRecord(sessionId), { thinking, reasoningEffort })
      await this.#change(sessionId, { thinking, reasoningEffort })
    })
  }

  setFastMode(sessionId: string, enabled: boolean): Promise<void> {
    return this.#needs.access.change(sessionId, async () => {
      if (enabled) this.#checkFastMode(this.#needs.store.requireRecord(sessionId))
      await this.#change(sessionId, { fastMode: enabled })
    })
  }

  /** How many tokens the agent of a session can read. Nothing when nobody knows. */
  getContextWindow(sessionId: string): number | undefined {
    const { providerId = '', modelId = '', contextWindow } = this.#needs.store.requireRecord(sessionId)
    return this.#needs.providers.resolveContextWindow({ providerId, modelId, contextWindow })
  }

  /** How many tokens the conversation may have for its agent. Without a number, as many as the model takes. */
  setContextWindow(sessionId: string, contextWindow: number | undefined): Promise<void> {
    return this.#needs.access.change(sessionId, async () => {
      if (this.#needs.store.requireRecord(sessionId).archived) {
        const message = 'Restore this archived session before changing its context window.'
        throw localizedError(message, 'sessionRefusal.archived')
      }
      if (contextWindow !== undefined && !(Number.isSafeInteger(contextWindow) && contextWindow > 0)) {
        throw new Error('Context window must be a positive integer of tokens.')
      }
      await this.#change(sessionId, { contextWindow })
    })
  }

  /** Sets how much the session may spend. Without an amount there is no limit. The engine does not know of it. */
  setSpendLimit(sessionId: string, spendLimitUsd: number | undefined): void {
    if (spendLimitUsd !== undefined && !(Number.isFinite(spendLimitUsd) && spendLimitUsd > 0)) {
      throw new Error(`Spend limit must be a positive number, got ${spendLimitUsd}`)
    }
    this.#needs.changes.set(sessionId, { spendLimitUsd })
  }

  /** Call it before a message is delivered, in the session's lane: a model that was hidden since makes room for another. */
  async ensureVisibleSessionModel(sessionId: string): Promise<void> {
    const { config, store, creation, providers } = this.#needs
    const { providerId, modelId = '' } = store.requireRecord(sessionId)
    if (isAmong(providers.listModelOptions(), { providerId, modelId })) return
    // Another provider may be dearer, or may not be meant to see the conversation: the person chooses.
    if (providerId && this.#isDeleted(providerId, modelId)) throw unknownModelError({ providerId, modelId })
    const model = creation.getDefaultModel()
    if (!model) throw new Error(getText(config, 'hiddenAgent'))
    await this.#changeModel(sessionId, model)
  }

  /** People delete providers, and models from servers of their own. */
  #isDeleted(providerId: string, modelId: string): boolean {
    const record = this.#needs.providers.getProviderRecord(providerId)
    return !record || (hasOwnModels({ type: record.type }) && !record.models?.includes(modelId))
  }

  /**
   * Gives another model to the sessions whose own was hidden. None is summed up to fit it: that would cost, and most of them
   * nobody goes on with.
   */
  async replaceHiddenSessionModels(): Promise<void> {
    const { access, creation, log, store } = this.#needs
    const isMeant = (id: string) => {
      const { archived, providerId = '', modelId = '' } = store.requireRecord(id)
      return !archived && this.#needs.providers.getProviderRecord(providerId)?.hiddenModels?.includes(modelId)
    }
    for (const { id } of store.records().filter((record) => isMeant(record.id))) {
      try {
        await access.change(id, async () => {
          const model = creation.getDefaultModel()
          if (model && isMeant(id)) await this.#takeModel(id, model)
        })
      } catch (error) {
        log.warn({ err: error, sessionId: id }, 'no se pudo sustituir el agente oculto')
      }
    }
  }

  /** Lets a live session connect as its provider is configured now. */
  async renewConnection(record: SessionRecord): Promise<void> {
    await this.#needs.engines.reconnect(record.id, await buildConfig(this.#needs, record))
  }

  async #changeModel(sessionId: string, { providerId, modelId }: ModelPair): Promise<void> {
    await this.#needs.compactions.compactFor(sessionId, { providerId, modelId })
    await this.#takeModel(sessionId, { providerId, modelId })
  }

  async #takeModel(sessionId: string, { providerId, modelId }: ModelPair): Promise<void> {
    const { recovery, thinking, reasoningEffort, fastMode, contextWindow } = this.#needs.store.requireRecord(sessionId)
    const support = this.#needs.providers.resolveModelReasoning(providerId, modelId)
    const ownWindow = this.#needs.providers.resolveContextWindow({ providerId, modelId })
    // Providers refuse an effort that the model does not know.
    const effort = support && clampSelection({ thinking, reasoningEffort }, support)
    // Under the old id, the message of the next attempt would pass for one that was sent already.
    const renewed = recovery && { ...recovery, attemptId: crypto.randomUUID(), resumedAt: undefined }
    await this.#change(sessionId, {
      providerId,
      modelId,
      // A limit that the new model does not reach is none.
      contextWindow: contextWindow && ownWindow && contextWindow >= ownWindow ? undefined : contextWindow,
      thinking: effort?.thinking,
      reasoningEffort: effort?.reasoningEffort,
      fastMode: fastMode && this.#hasFastMode(providerId),
      recovery: recovery?.status === 'paused' ? renewed : recovery,
    })
  }

  /** A change that the engine does not take, or that cannot be stored, has not happened. */
  async #change(sessionId: string, fields: SessionFields): Promise<void> {
    const { store, changes, engines } = this.#needs
    const before = store.requireRecord(sessionId)
    const isLive = engines.isUsable(sessionId)
    if (isLive) await this.renewConnection({ ...before, ...fields })
    try {
      changes.set(sessionId, fields)
    } catch (error) {
      if (isLive) await this.renewConnection(before)
      throw error
    }
  }

  #checkFastMode({ providerId }: SessionRecord): void {
    if (!providerId) throw new Error('Fast mode requires an explicit provider.')
    if (!this.#hasFastMode(providerId)) throw new Error(`Fast mode is not supported by provider ${providerId}.`)
  }

  #hasFastMode(providerId: string): boolean {
    const record = this.#needs.providers.getProviderRecord(providerId)
    return record !== undefined && resolveProviderCapabilities(engineIdForRecord(record)).fastMode
  }

  #checkEffort({ archived, providerId, modelId }: SessionRecord, { thinking, reasoningEffort }: EffortSelection): void {
    if (archived) {
      const message = 'Restore this archived session before changing how it reasons.'
      throw localizedError(message, 'sessionRefusal.archived')
    }
    const support = providerId && modelId ? this.#needs.providers.resolveModelReasoning(providerId, modelId) : undefined
    const name = `${providerId}/${modelId}`
    if (reasoningEffort !== undefined) {
      if (!support) throw new Error(`Reasoning effort capability is not reported for ${name}.`)
      if (!support.effortLevels.includes(reasoningEffort)) {
        throw new Error(`Reasoning effort "${reasoningEffort}" is not supported by ${name}.`)
      }
    }
    if (thinking === false && !support?.canDisableThinking) throw new Error(`Thinking cannot be disabled for ${name}.`)
  }
}

type ModelPair = Pick<ModelOption, 'providerId' | 'modelId'>

function isAmong(
  options: readonly ModelPair[],
  { providerId, modelId }: Pick<SessionRecord, 'providerId' | 'modelId'>,
): boolean {
  return options.some((option) => option.providerId === providerId && option.modelId === modelId)
}

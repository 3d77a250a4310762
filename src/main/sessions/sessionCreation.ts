import { randomUUID } from 'node:crypto'
import { basename, isAbsolute } from 'node:path'
import { requireAvailableEnvironment } from '@loomdesk/engine-core/host'
import { assertSafeSessionId, findRootSession } from '@loomdesk/engine-shared'
import { localizedError, type ChannelRequest, SESSION_MODES, type SessionMode } from '@loomdesk/ipc'
import type { ModelOption } from '@loomdesk/ipc/areas/provider'
import { defaultMode, type EffortSelection, type SessionOrigin, type SessionSummary } from '@loomdesk/ipc/areas/session'
import type { ModelChoice } from './modelChoice.ts'
import type { SessionChanges } from './sessionChanges.ts'
import { type SessionRecord, toSummary } from './sessionRecord.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'

interface Needs extends Pick<
  SessionServices,
  'config' | 'modules' | 'now' | 'providers' | 'sessionSurfaceRegistration'
> {
  store: SessionStore
  changes: SessionChanges
  modelChoice: ModelChoice
}

type CreateInput = ChannelRequest<'session:create'>

/** A session that starts another one passes on what has started itself. */
type SessionStarter = SessionOrigin | { sessionId: string }

/** What a session is made from. */
export type SessionDraft = CreateInput & { startedBy?: SessionStarter }

/** Makes new sessions. The engine takes one up with its first message. */
export class SessionCreation {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** What is missing or wrong is found before anything is written. */
  createSession(input: SessionDraft): SessionSummary {
    return this.add(this.draft(input))
  }

  /**
   * A session as it will be, of which nothing is written yet. Take the time to make what belongs to it, such as a worktree,
   * and `add` it with what you have made and with your mark.
   */
  draft(input: SessionDraft): SessionRecord {
    const { config, now } = this.#needs
    const { projectPath, projectId, kind, environmentId, title, spendLimitUsd, contextWindow, ultraMode } = input
    // A relative path would mean another folder each time the application is started.
    if (!isAbsolute(projectPath))
      throw new Error(`The folder of a session needs an absolute path, not "${projectPath}".`)
    requireAvailableEnvironment(environmentId)
    const model = this.#resolveNewSessionModel(input)
    const id = input.sessionId === undefined ? randomUUID() : this.#checkNewId(input.sessionId)
    const parentSessionId = typeof input.startedBy === 'object' ? input.startedBy.sessionId : undefined
    return {
      id,
      kind,
      role: input.role === 'plan' ? 'plan' : 'chat',
      title: title ?? (basename(projectPath) || projectPath),
      titleIsDefault: title === undefined,
      projectPath,
      projectId,
      environmentId,
      workspaceRoot: projectPath,
      workspaceRoots: [{ rootId: 'root', path: projectPath, owner: id }],
      workspaceIsolation: 'shared',
      providerId: model.providerId,
      modelId: model.modelId,
      mode: input.mode ?? readProviderMode(model) ?? config.get(defaultMode),
      ...this.#inheritedEffort(model),
      spendLimitUsd,
      contextWindow,
      ultraMode,
      spentUsd: 0,
      state: 'idle',
      pendingApproval: false,
      archived: false,
      origin: this.#resolveOrigin(input.startedBy),
      ...(parentSessionId !== undefined && { metadata: { parentSessionId } }),
      updatedAt: now(),
    }
  }

  add(record: SessionRecord): SessionSummary {
    const { changes, modules, sessionSurfaceRegistration } = this.#needs
    const add = () => {
      sessionSurfaceRegistration.registerSession(record.id)
      changes.add(record)
    }
    modules.reduceRight<() => void>(
      (inner, module) => () => (module.aroundAdd ? module.aroundAdd(record, inner) : inner()),
      add,
    )()
    return toSummary(record)
  }

  /** The model of a session for which nobody chose one. Nothing while there are no models. */
  getDefaultModel(): ModelOption | undefined {
    const { providers, modelChoice, store } = this.#needs
    // Automations keep the model that they were made with, however often they run.
    const ofPeople = store.records().filter(({ marks }) => !marks?.automationRun)
    return modelChoice.getPreferredModel(ofPeople) ?? pickFirstModel(providers.listModelOptions())
  }

  #checkNewId(sessionId: string): string {
    const id = assertSafeSessionId(sessionId)
    // The files with its turns and its plan could not have that name.
    if (id.includes('..')) throw new Error(`A session id cannot hold "..", as "${id}" does.`)
    if (findRootSession(id) !== id) throw new Error(`The session id "${id}" is that of an agent of another session.`)
    const { store } = this.#needs
    store.refreshSessionsFromDisk()
    // On Windows and macOS, the two would share a folder.
    const isTaken = store.records().some((record) => record.id.toLowerCase() === id.toLowerCase())
    if (isTaken) throw new Error(`There is already a session with the id "${id}".`)
    return id
  }

  #resolveOrigin(startedBy: SessionStarter | undefined): SessionOrigin | undefined {
    if (typeof startedBy !== 'object') return startedBy
    return this.#needs.store.requireRecord(startedBy.sessionId).origin ?? 'agent'
  }

  #resolveNewSessionModel({ providerId, modelId }: CreateInput): ModelOption {
    if (providerId === undefined && modelId === undefined) {
      const model = this.getDefaultModel()
      if (!model) {
        const message = 'Cannot create a session: no provider models are configured.'
        throw localizedError(message, 'sessionRefusal.noModels')
      }
      return model
    }
    if (providerId === undefined || modelId === undefined) {
      throw new Error('A new session requires providerId and modelId together.')
    }
    const options = this.#needs.providers.listModelOptions()
    const model = options.find((option) => option.providerId === providerId && option.modelId === modelId)
    if (!model) throw unknownModelError({ providerId, modelId })
    return model
  }

  /** The effort last chosen with the provider. Nothing leaves it to the model. */
  #inheritedEffort({ providerId, modelId }: ModelOption): EffortSelection | undefined {
    const { modelChoice, providers } = this.#needs
    return modelChoice.getEffort(providerId, providers.resolveModelReasoning(providerId, modelId))
  }
}

/**
 * The default where nobody has chosen a model: preferably one with tools, and one that does not send the conversation
 * elsewhere.
 */
function pickFirstModel(options: readonly ModelOption[]): ModelOption | undefined {
  const usable = options.filter(({ lacksTools }) => !lacksTools)
  return usable.find(({ remoteHost }) => remoteHost === undefined) ?? usable[0] ?? options[0]
}

export function unknownModelError({ providerId, modelId }: Pick<ModelOption, 'providerId' | 'modelId'>): Error {
  const message = `Model "${modelId}" is not among provider ${providerId}'s known models.`
  return localizedError(message, 'sessionRefusal.unknownModel', { modelId })
}

/** A mistyped mode must not let an agent do more than the person believes. */
function readProviderMode({ defaultMode, providerName }: ModelOption): SessionMode | undefined {
  const mode = SESSION_MODES.find((known) => known === defaultMode)
  if (mode || defaultMode === undefined || defaultMode === null) return mode
  throw new Error(`The default mode of the provider "${providerName}" must be one of ${SESSION_MODES.join(', ')}.`)
}

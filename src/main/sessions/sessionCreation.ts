import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import {
  type ChannelRequest,
  DEFAULT_MODE_CONFIG_KEY,
  resolveNewSessionMode,
  SESSION_MODES,
  type SessionMode,
} from '@loomdesk/ipc'
import type { ModelOption } from '@loomdesk/ipc/areas/provider'
import type { EffortSelection } from '@loomdesk/ipc/areas/session'
import { getPreferredModel, getSessionEffort } from '../modelChoice/index.ts'
import { getConfig } from '../platform/index.ts'
import type { SessionRecord } from './sessionRecord.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'

interface Needs extends Pick<SessionServices, 'now' | 'providers' | 'sessionSurfaceRegistration'> {
  store: SessionStore
}

type CreateInput = ChannelRequest<'session:create'>

/** Makes new sessions. The engine takes one up with its first message. */
export class SessionCreation {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Answers the new session's id. What is missing or wrong is found before anything is written. */
  createSession(input: CreateInput): string {
    const { store, sessionSurfaceRegistration, now } = this.#needs
    const { projectPath, kind, environmentId, title, spendLimitUsd } = input
    const model = this.#resolveNewSessionModel(input)
    const id = randomUUID()
    const record: SessionRecord = {
      id,
      kind,
      role: 'chat',
      title: title ?? (basename(projectPath) || projectPath),
      titleIsDefault: title === undefined,
      projectPath,
      environmentId,
      workspaceRoot: projectPath,
      workspaceRoots: [{ rootId: 'root', path: projectPath, owner: id }],
      workspaceIsolation: 'shared',
      providerId: model.providerId,
      modelId: model.modelId,
      mode: input.mode ?? resolveModeOfNewSession(model),
      ...this.#inheritedEffort(model),
      spendLimitUsd,
      spentUsd: 0,
      state: 'idle',
      pendingApproval: false,
      archived: false,
      updatedAt: now(),
    }
    sessionSurfaceRegistration.registerSession(id)
    store.add(record)
    return id
  }

  /** The model of a session for which nobody chose one. Nothing while there are no models. */
  getDefaultModel(): ModelOption | undefined {
    const { providers, store } = this.#needs
    return getPreferredModel(providers, store.records()) ?? providers.listModelOptions()[0]
  }

  #resolveNewSessionModel({ providerId, modelId }: CreateInput): ModelOption {
    if (providerId === undefined && modelId === undefined) {
      const model = this.getDefaultModel()
      if (!model) throw new Error('Cannot create a session: no provider models are configured.')
      return model
    }
    if (providerId === undefined || modelId === undefined) {
      throw new Error('A new session requires providerId and modelId together.')
    }
    const options = this.#needs.providers.listModelOptions()
    const model = options.find((option) => option.providerId === providerId && option.modelId === modelId)
    if (!model) throw new Error(`Model "${modelId}" is not among provider ${providerId}'s known models.`)
    return model
  }

  /** The effort last chosen with the provider. Nothing leaves it to the model. */
  #inheritedEffort({ providerId, modelId }: ModelOption): EffortSelection | undefined {
    return getSessionEffort(providerId, this.#needs.providers.resolveModelReasoning(providerId, modelId))
  }
}

function resolveModeOfNewSession({ defaultMode, providerName }: ModelOption): SessionMode {
  return resolveNewSessionMode(
    requireSessionMode(defaultMode, `The default mode of the provider "${providerName}"`),
    requireSessionMode(getConfig(DEFAULT_MODE_CONFIG_KEY), `The setting "${DEFAULT_MODE_CONFIG_KEY}"`),
  )
}

/** A mistyped mode must not let an agent do more than the person believes. */
function requireSessionMode(value: unknown, source: string): SessionMode | undefined {
  const mode = SESSION_MODES.find((known) => known === value)
  if (mode || value === undefined || value === null) return mode
  throw new Error(`${source} must be one of ${SESSION_MODES.join(', ')}.`)
}

/*
 * Builds the orchestrator that writes a session's continuity record and puts that one object into
 * a copy of the configuration twice, as the compaction's `continuity` and as the last extension.
 */
import {
  createProviderContinuityModel,
  SessionContinuityOrchestrator,
  type SessionContinuityStore,
} from '../extensions/continuity/index.ts'
import type { SessionConfig } from './types.ts'

/** Sets up the continuity record of a session whose program has only named the model that writes it. */
export function openContinuity(
  config: SessionConfig,
  sessionId: string,
  ownStore: SessionContinuityStore | undefined,
): SessionConfig {
  const { compaction, extensions = [], knownModels, modelId } = config
  const { enabled, continuity, continuityModel, stores } = compaction ?? {}
  const store = stores?.continuity ?? ownStore
  // A `continuity` that is already set wins, so a configuration that went through here once comes
  // back unchanged.
  if (!compaction || !enabled || continuity || !continuityModel || !store) return config
  const orchestrator = new SessionContinuityOrchestrator({
    sessionId,
    store,
    readContextWindow: () => knownModels?.[modelId]?.contextWindow,
    ask: createProviderContinuityModel(continuityModel),
  })
  return {
    ...config,
    compaction: { ...compaction, continuity: orchestrator },
    extensions: [...extensions, orchestrator],
  }
}

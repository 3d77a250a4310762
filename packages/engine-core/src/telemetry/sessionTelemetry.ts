import { createHash } from 'node:crypto'
import {
  captureWorkspaceInitError,
  captureWorkspaceInitialized,
  CORE_TELEMETRY_EVENTS,
  type TelemetryService,
  withTimeout,
} from '@loomdesk/engine-shared'
import { buildWorkspaceMetadataWithInfo, type WorkspaceMetadata } from '../git/index.ts'
import type { EnrichedPrompt } from '../search/index.ts'
import type { EngineSessionRecord } from '../sessions/index.ts'
import type { TelemetryAgentIdentity } from './agentIdentity.ts'

type Telemetry = Pick<TelemetryService, 'capture'> | undefined

interface WorkspaceStart extends Pick<WorkspaceMetadata, 'durationMs' | 'initError' | 'vcsType'> {
  rootPath: string
  rootCount?: number
  featureFlagEnabled?: boolean
  isRemoteWorkspace?: boolean
}

const initializedWorkspaces = new Set<string>()
const failedWorkspaces = new Set<string>()

const LOOKING_MS = 10_000

/** Looks at the workspace of a session when this process meets it for the first time. */
export async function reportWorkspace(telemetry: Telemetry, rootPath: string): Promise<void> {
  if (!telemetry || initializedWorkspaces.has(digest(rootPath))) return
  const looking = buildWorkspaceMetadataWithInfo(rootPath)
  // A session waits for this at its end, and git for ever on a drive that does not answer.
  const workspace = await withTimeout(looking, LOOKING_MS, `${rootPath} does not answer.`)
  emitWorkspaceLifecycleTelemetry(telemetry, { rootPath, ...workspace })
}

/** Reports a workspace once in the life of the process, and once that something of it could not be read. */
export function emitWorkspaceLifecycleTelemetry(telemetry: Telemetry, workspace: WorkspaceStart): void {
  if (!telemetry) return
  const { rootPath, rootCount = 1, durationMs, featureFlagEnabled = true, vcsType, initError } = workspace
  const hash = digest(rootPath)
  if (!initializedWorkspaces.has(hash)) {
    initializedWorkspaces.add(hash)
    captureWorkspaceInitialized(telemetry, {
      root_count: rootCount,
      vcs_types: vcsType === 'none' ? [] : [vcsType],
      init_duration_ms: durationMs,
      feature_flag_enabled: featureFlagEnabled,
      is_remote_workspace: workspace.isRemoteWorkspace,
    })
  }
  if (!initError || failedWorkspaces.has(hash)) return
  failedWorkspaces.add(hash)
  const error = { name: initError.errorType, message: initError.message }
  captureWorkspaceInitError(telemetry, error, { fallback_to_single_root: true, workspace_count: rootCount })
}

/** A program has started a session. `clientName` is its own. */
export function emitSessionStartedTelemetry(
  telemetry: Telemetry,
  session: EngineSessionRecord,
  clientName: string | undefined,
): void {
  const { sessionId, source, provider: providerId, model: modelId, enableTools, enableSpawn, enableSquads } = session
  const features = { enableTools, enableSpawnAgent: enableSpawn, enableAgentSquads: enableSquads }
  telemetry?.capture({
    event: CORE_TELEMETRY_EVENTS.SESSION.STARTED,
    properties: { sessionId, source, providerId, modelId, ...features, clientName, runtimeAddress: 'local' },
    correlation: { sessionId },
  })
}

/** An agent has begun to work in a session, or goes on in one that was stored. */
export function emitSessionCreationTelemetry(
  telemetry: Telemetry,
  session: { sessionId: string; providerId: string; isRestart: boolean; agent?: TelemetryAgentIdentity },
): void {
  const { sessionId, providerId, isRestart, agent } = session
  const { CREATED, RESTARTED } = CORE_TELEMETRY_EVENTS.TASK
  const properties = { ulid: sessionId, apiProvider: providerId, ...agent }
  telemetry?.capture({ event: isRestart ? RESTARTED : CREATED, properties })
}

interface CompletedTask {
  sessionId: string
  provider: string
  modelId: string
  mode: string | undefined
  /** Since the session began. */
  durationMs: number
  /** How the engine knows that the task is complete. */
  source: 'submit_and_exit' | 'session_end'
  agent: TelemetryAgentIdentity | undefined
}

export function captureTaskCompleted(telemetry: Telemetry, { sessionId, agent, ...task }: CompletedTask): void {
  const properties = { ulid: sessionId, ...task, ...agent }
  telemetry?.capture({ event: CORE_TELEMETRY_EVENTS.TASK.COMPLETED, properties })
}

/** Says how often people name files, and whether they are found. Which ones is a part of the conversation. */
export function emitMentionTelemetry(
  telemetry: Telemetry,
  { mentions, matchedFiles, ignoredMentions }: Omit<EnrichedPrompt, 'prompt'>,
): void {
  const { FAILED, SEARCH_RESULTS, USED } = CORE_TELEMETRY_EVENTS.MENTION
  const type = 'file'
  for (const mention of mentions) {
    const isEmpty = ignoredMentions.includes(mention)
    telemetry?.capture({ event: SEARCH_RESULTS, properties: { type, resultCount: isEmpty ? 0 : 1, isEmpty } })
  }
  for (const { length } of matchedFiles) telemetry?.capture({ event: USED, properties: { type, length } })
  for (const _ of ignoredMentions) telemetry?.capture({ event: FAILED, properties: { type, reason: 'not_found' } })
}

function digest(path: string): string {
  return createHash('sha256').update(path).digest('hex')
}

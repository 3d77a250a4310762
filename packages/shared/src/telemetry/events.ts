/*
 * Turns happenings in the program into telemetry events with fixed names and properties. Each
 * capture function shapes its input and hands it to `capture` of the service it is given; without
 * a service it does nothing, so callers need not check. Errors pass through `normalizeSdkError`,
 * which masks and shortens their text before it is sent. `identifyAccount` sends no event, but
 * sets the id and the common properties on the service.
 */
import { withoutUndefined } from '../json/index.ts'
import { normalizeSdkError } from './errors.ts'
import { sanitizeTelemetryProperties } from './properties.ts'
import type { TelemetryProperties, TelemetryService } from './service.ts'

/**
 * Asks for `capture` alone, so a caller can pass any object that has this one method.
 */
type TelemetrySink = Pick<TelemetryService, 'capture'> | undefined

const AGENT_UNEXPECTED_REASONING_TOKENS_EVENT = 'agent.unexpected_reasoning_tokens'

/**
 * The strings are what is sent, and they don't follow from the keys: `BACKEND_FALLBACK` has
 * underscores where its neighbours have a dot.
 */
export const CORE_TELEMETRY_EVENTS = {
  AUTH: { LOGGED_OUT: 'auth.logged_out' },
  ENGINE: { ERROR: 'engine.error' },
  FEATURE_FLAGS: { FLAG_CALLED: 'feature_flags.flag_called' },
  HOOK: { DISCOVERED: 'hook.discovered' },
  MCP: { TOOL_COMPLETED: 'mcp.tool.completed' },
  MENTION: { FAILED: 'mention.failed', SEARCH_RESULTS: 'mention.search_results', USED: 'mention.used' },
  SESSION: {
    ABORTED: 'session.aborted',
    BACKEND_FALLBACK: 'session_backend_fallback',
    STARTED: 'session.started',
    STOPPED: 'session.stopped',
  },
  TASK: { COMPLETED: 'task.completed', CREATED: 'task.created', RESTARTED: 'task.restarted' },
  TELEMETRY: { OPTED_OUT: 'telemetry.opted_out' },
  TOOL: { RUN_COMMANDS_TIMEOUT: 'tool.run_commands_timeout' },
  WORKSPACE: { INITIALIZED: 'workspace.initialized', INIT_ERROR: 'workspace.init_error' },
}

/**
 * The fields are sent under these very names, so one that is added or renamed here changes the
 * event.
 */
export interface UnexpectedReasoning {
  sessionId?: string
  agentId?: string
  runId?: string
  iteration?: number
  providerId?: string
  modelId?: string
  requestedThinking?: boolean
  reasoningTokenCount?: number
}

/** A model reasoned although it was told not to. */
export function captureAgentUnexpectedReasoningTokens(telemetry: TelemetrySink, input: UnexpectedReasoning): void {
  telemetry?.capture({
    event: AGENT_UNEXPECTED_REASONING_TOKENS_EVENT,
    properties: withoutUndefined({ ...input }),
  })
}

/**
 * Unlike the input above, this is not passed on whole: a new field is sent only once
 * `captureWorkspaceInitialized` names it, too.
 */
export interface WorkspaceFacts {
  root_count: number
  /** Such as "git". */
  vcs_types: readonly string[]
  init_duration_ms?: number
  feature_flag_enabled?: boolean
  is_remote_workspace?: boolean
}

export function captureWorkspaceInitialized(telemetry: TelemetrySink, properties: WorkspaceFacts): void {
  const { root_count, vcs_types, init_duration_ms, feature_flag_enabled, is_remote_workspace } = properties
  // The flags are derived here, so that callers cannot contradict the facts. With two roots and
  // `['git', 'hg']`, all three are true, as "hg" and "mercurial" mean the same system; with one
  // root or none, `is_multi_root` is false.
  telemetry?.capture({
    event: CORE_TELEMETRY_EVENTS.WORKSPACE.INITIALIZED,
    properties: {
      root_count,
      vcs_types: [...vcs_types],
      is_multi_root: root_count > 1,
      has_git: vcs_types.includes('git'),
      has_mercurial: vcs_types.includes('mercurial') || vcs_types.includes('hg'),
      ...withoutUndefined({ init_duration_ms, feature_flag_enabled, is_remote_workspace }),
    },
  })
}

/** A workspace could not be opened as it was asked for. */
export function captureWorkspaceInitError(
  telemetry: TelemetrySink,
  error: unknown,
  properties: {
    /** The session works in one folder instead. */
    fallback_to_single_root: boolean
    workspace_count?: number
  },
): void {
  // Only type and message are taken; a code or status of the error is not part of this event.
  const { error_type, error_message } = normalizeSdkError(error)
  const { fallback_to_single_root, workspace_count = 0 } = properties
  telemetry?.capture({
    event: CORE_TELEMETRY_EVENTS.WORKSPACE.INIT_ERROR,
    properties: { error_type, error_message, fallback_to_single_root, workspace_count },
  })
}

/** The person wants no more reports. This is the last one. */
export function captureTelemetryOptOut(telemetry: TelemetrySink): void {
  // No other event here sets `isRequired`.
  telemetry?.capture({ event: CORE_TELEMETRY_EVENTS.TELEMETRY.OPTED_OUT, properties: {}, isRequired: true })
}

/**
 * `severity` and `handled` are independent: a warning may have ended the run, and an error may
 * have been dealt with.
 */
export interface EngineErrorReport {
  component: 'agents' | 'core'
  /** What failed, as "session.start_rollback". */
  operation: string
  error: unknown
  severity: 'error' | 'warn'
  /** False when the failure ended the run. */
  handled: boolean
  /** Ids that tell where it happened. */
  context?: TelemetryProperties
}

/** Reports a failure that nobody else may ever see. */
export function captureSdkError(telemetry: TelemetrySink, input: EngineErrorReport): void {
  const { component, operation, error, severity, handled, context } = input
  // The context stays under a key of its own, so none of its ids can overwrite `operation` or a
  // field of the error. It is sanitized first, and left out when there is none.
  telemetry?.capture({
    event: CORE_TELEMETRY_EVENTS.ENGINE.ERROR,
    properties: {
      component,
      operation,
      severity,
      handled,
      ...normalizeSdkError(error),
      ...withoutUndefined({ context: sanitizeTelemetryProperties(context) }),
    },
  })
}

/**
 * The properties go on as they come, so the caller decides what is reported.
 */
export function captureRunCommandsTimeout(telemetry: TelemetrySink, properties: TelemetryProperties): void {
  telemetry?.capture({ event: CORE_TELEMETRY_EVENTS.TOOL.RUN_COMMANDS_TIMEOUT, properties })
}

/** A sign-in has ended, though nobody has signed out. */
export function captureAuthLoggedOut(telemetry: TelemetrySink, provider: string, reason: string): void {
  telemetry?.capture({ event: CORE_TELEMETRY_EVENTS.AUTH.LOGGED_OUT, properties: { provider, reason } })
}

/** A call of a server's tool has ended. */
export function captureMcpToolCall(
  telemetry: TelemetrySink,
  properties: { /** As the server names it. */ toolName: string; success: boolean; durationMs: number },
  correlation: Record<string, string | undefined>,
): void {
  // The ids go beside the properties, not among them. Callers may pass ids they don't have as
  // undefined; these are dropped, which the cast tells the type checker.
  telemetry?.capture({
    event: CORE_TELEMETRY_EVENTS.MCP.TOOL_COMPLETED,
    properties,
    correlation: withoutUndefined(correlation) as Record<string, string>,
  })
}

export interface TelemetryAccount {
  id?: string
  email?: string
  provider?: string
  organizationId?: string
  organizationName?: string
  memberId?: string
}

/** Records later events under the account. */
export function identifyAccount(telemetry: TelemetryService | undefined, account: TelemetryAccount): void {
  // An id of blanks counts as none and leaves the current one in place; " u1 " becomes "u1".
  if (account.id?.trim()) telemetry?.setDistinctId(account.id.trim())
  // Happens without an id as well, so that provider or organization are recorded even for an
  // account that has none.
  telemetry?.updateCommonProperties({
    account_id: account.id,
    account_email: account.email,
    provider: account.provider,
    organization_id: account.organizationId,
    organization_name: account.organizationName,
    member_id: account.memberId,
  })
}

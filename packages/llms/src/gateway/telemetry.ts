/**
 * Gathers correlation ids for telemetry from a request's attribution and metadata, keeping the
 * ones that are non-blank strings. The table's keys name the result's fields and also form its
 * type, while the aliases are tried in order on metadata alone.
 */
const CORRELATION_KEYS = {
  sessionId: ['sessionId', 'session_id'],
  runId: ['runId', 'run_id'],
  toolCallId: ['toolCallId', 'tool_call_id'],
  workflowId: ['workflowId', 'workflow_id'],
  hookRunId: ['hookRunId', 'hook_run_id'],
  mcpServerId: ['mcpServerId', 'mcp_server_id'],
} as const

export type GatewayCorrelation = Partial<Record<keyof typeof CORRELATION_KEYS, string>>

/** The ids that tie a request to its run, however they were spelled. Each must be a text. */
export function normalizeGatewayTelemetryCorrelation(
  attribution: Record<string, unknown> | undefined,
  metadata: Record<string, unknown> | undefined,
): GatewayCorrelation | undefined {
  const correlation: GatewayCorrelation = {}
  for (const [key, aliases] of Object.entries(CORRELATION_KEYS)) {
    // Attribution wins unless it is null or undefined, so even an empty string there keeps
    // metadata from being consulted.
    const value = attribution?.[key] ?? aliases.map((alias) => metadata?.[alias]).find(Boolean)
    if (typeof value === 'string' && value.trim() !== '') correlation[key as keyof GatewayCorrelation] = value
  }
  return Object.keys(correlation).length > 0 ? correlation : undefined
}

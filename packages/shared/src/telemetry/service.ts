/** Where events about the use of the engine go. Without one, nothing is recorded. */
export interface TelemetryService {
  capture(event: TelemetryEvent): void
  /** Later events are recorded under this id. */
  setDistinctId(id: string): void
  /** Replaces the properties that every later event has. */
  updateCommonProperties(properties: TelemetryProperties): void
}

export interface TelemetryEvent {
  event: string
  properties: TelemetryProperties
  /** Ids that tie the event to others, such as `sessionId` and `runId`. */
  correlation?: Record<string, string>
  /** Recorded even after the person has refused reports: it says that they did. */
  isRequired?: true
}

export type TelemetryProperties = Record<string, unknown>

/** Finds the telemetry of the session that a tool call belongs to. */
export function getToolContextTelemetry(
  metadata: Record<string, unknown> | undefined,
): Pick<TelemetryService, 'capture'> | undefined {
  const telemetry = metadata?.telemetry
  return isTelemetry(telemetry) ? telemetry : undefined
}

function isTelemetry(value: unknown): value is Pick<TelemetryService, 'capture'> {
  return typeof value === 'object' && value !== null && 'capture' in value && typeof value.capture === 'function'
}

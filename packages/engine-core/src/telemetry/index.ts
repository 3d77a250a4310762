export {
  buildTelemetryAgentIdentity,
  extractAgentEventMetadata,
  extractSkillNameFromToolInput,
  resolveUsageAgentKey,
} from './agentIdentity.ts'
export { resolveCoreDistinctId } from './distinctId.ts'
export { openTelemetry } from './openTelemetry.ts'
export * from './sessionTelemetry.ts'
export { TelemetryLoggerSink } from './telemetryLoggerSink.ts'

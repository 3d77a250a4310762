export { normalizeSdkError, sanitizeTelemetryErrorMessage } from './errors.ts'
export type { TelemetryErrorFields } from './errors.ts'
export {
  captureAgentUnexpectedReasoningTokens,
  captureRunCommandsTimeout,
  captureSdkError,
  captureTelemetryOptOut,
  captureWorkspaceInitError,
  captureWorkspaceInitialized,
  identifyAccount,
} from './events.ts'
export type { EngineErrorReport, TelemetryAccount, UnexpectedReasoning, WorkspaceFacts } from './events.ts'
export { sanitizeTelemetryProperties } from './properties.ts'
export { getToolContextTelemetry } from './service.ts'
export type { TelemetryEvent, TelemetryProperties, TelemetryService } from './service.ts'

export { normalizeSdkError, sanitizeTelemetryErrorMessage } from './errors.ts'
export {
  captureAgentUnexpectedReasoningTokens,
  captureAuthLoggedOut,
  captureMcpToolCall,
  captureRunCommandsTimeout,
  captureSdkError,
  captureTelemetryOptOut,
  captureWorkspaceInitError,
  captureWorkspaceInitialized,
  CORE_TELEMETRY_EVENTS,
  identifyAccount,
} from './events.ts'
export { sanitizeTelemetryProperties } from './properties.ts'
export { getToolContextTelemetry } from './service.ts'
export type { TelemetryEvent, TelemetryProperties, TelemetryService } from './service.ts'

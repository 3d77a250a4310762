export { readPosition } from './diagnosticRecord.ts'
export type { DiagnosticInput, DiagnosticRecord, DiagnosticScope } from './diagnosticRecord.ts'
export { LspDiagnosticsRegistry } from './lspDiagnosticsRegistry.ts'

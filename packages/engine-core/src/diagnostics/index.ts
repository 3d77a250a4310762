export { readPosition } from './diagnosticRecord.ts'
export type { DiagnosticScope } from './diagnosticRecord.ts'
export { LspDiagnosticsRegistry } from './lspDiagnosticsRegistry.ts'

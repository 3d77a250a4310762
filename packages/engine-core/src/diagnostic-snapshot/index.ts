export { captureWorkspaceSnapshot, createDiagnosticSnapshot, exportDiagnosticBundle } from './diagnosticSnapshot.ts'
export { sanitizeDiagnosticData, stableDiagnosticJson } from './sanitizeDiagnosticData.ts'

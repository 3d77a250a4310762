export { captureWorkspaceSnapshot, createDiagnosticSnapshot, exportDiagnosticBundle } from './diagnosticSnapshot.ts'
export { diagnoseSystem, diagnoseToolCall, type SystemDoctorInput } from './doctor.ts'
export { sanitizeDiagnosticData, stableDiagnosticJson } from './sanitizeDiagnosticData.ts'

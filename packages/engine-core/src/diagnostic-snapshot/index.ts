export {
  captureWorkspaceSnapshot,
  createDiagnosticSnapshot,
  exportDiagnosticBundle,
  type WorkspaceProbes,
} from './diagnosticSnapshot.ts'
export { sanitizeDiagnosticData, stableDiagnosticJson } from './sanitizeDiagnosticData.ts'

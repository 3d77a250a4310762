export { openDiagnostics } from './openDiagnostics.ts'
export type { SystemStages } from './openDiagnostics.ts'

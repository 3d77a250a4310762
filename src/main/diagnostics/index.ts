export { openDiagnostics } from './openDiagnostics.ts'

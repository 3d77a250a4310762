export { openSystem } from './openSystem.ts'
export { isSafeModeComponentIsolated } from './safeMode.ts'

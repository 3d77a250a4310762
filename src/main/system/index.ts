export { commandAvailable, describeCount, type DoctorProbe } from './doctor.ts'
export { openSystem } from './openSystem.ts'
export { revealPath } from './revealPath.ts'
export { isSafeModeComponentIsolated } from './safeMode.ts'

export { LimitDetails } from './LimitDetails.tsx'
export { orbLevel } from './usageLevel.ts'
export { readSessionLimits, readSessionTurns } from './usageReadings.ts'

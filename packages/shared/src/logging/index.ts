export { leveledLog } from './engineLogger.ts'
export type { EngineLogger, LogLevel } from './engineLogger.ts'

export { listExecutionEnvironments, requireAvailableEnvironment } from './executionEnvironments.ts'
export { TarvoCore } from './tarvoCore.ts'
export type * from './types.ts'

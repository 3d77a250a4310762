export { listExecutionEnvironments, requireAvailableEnvironment } from './executionEnvironments.ts'
export { isRuntimeLifecycleShutdownReason } from './shutdownReasons.ts'
export { TarvoCore } from './tarvoCore.ts'
export type * from './types.ts'

export { ConfigStore } from './configStore.ts'
export { logger, type Logger, toEngineLogger } from './logger.ts'
export { hostCliPath } from './macCliPath.ts'
export { getCliEnvironment, resolveCliPath } from './resolveCliPath.ts'

export { ConfigStore } from './configStore.ts'
export { logger, type Logger, toEngineLogger } from './logger.ts'
export { getCliEnvironment, hostCliPath, resolveCliPath } from './macCliPath.ts'

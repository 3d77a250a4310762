export { ConfigStore } from './configStore.ts'
export { logger, type Logger } from './logger.ts'
export { hostCliPath } from './macCliPath.ts'

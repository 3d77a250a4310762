export { ConfigStore } from './configStore.ts'
export { getDataDir, prepareDataDir } from './dataDir.ts'
export { logger, type Logger } from './logger.ts'
export { hostCliPath } from './macCliPath.ts'

export { CoreSessionService, type CoreSessionServiceOptions } from './coreSessionService.ts'
export { resolveDbDataDir, resolveSessionDataDir, setEngineDataDir } from './dataDirs.ts'
export { type CoreSessionEventListener, RuntimeHostEventBus } from './eventBus.ts'
export type * from './types.ts'

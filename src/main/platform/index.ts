export { publicConfig } from './configMigrations.ts'
export { getConfig, mutateConfig, setConfig } from './configStore.ts'
export { configurationToolReadsOnly } from './configurationPolicy.ts'
export { getDataDir, getDataPath, prepareDataDir } from './dataDir.ts'
export { withFileLock, withFileLockSync } from './fileLock.ts'
export {
  AtomicWriteDurabilityError,
  createDurableDirectory,
  preserveCorruptFile,
  readJsonFile,
  syncDirectory,
  writeAllSync,
  writeFileAtomic,
  writeFileAtomicPreservingMode,
  writeJsonAtomic,
  type JsonCorruption,
  type WriteFileOptions,
} from './jsonFile.ts'
export type { JsonObject } from './jsonObject.ts'
export { logger, type Logger } from './logger.ts'
export { hostCliPath } from './macCliPath.ts'
export {
  effectiveManagedGatewayPolicy,
  effectiveManagedIdentityGrants,
  effectiveManagedPluginTrustPolicy,
  effectiveManagedSettings,
  effectiveMcpServerPolicy,
  managedSettings,
  resolveManagedModelRoute,
} from './managedPolicy.ts'
export { getCurrentProcessIdentity, getProcessStartIdentity, isProcessOwnerAlive } from './processIdentity.ts'

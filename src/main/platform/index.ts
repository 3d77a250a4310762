export { publicConfig } from './configMigrations.ts'
export { getConfig, mutateConfig, setConfig } from './configStore.ts'
export { configurationToolReadsOnly } from './configurationPolicy.ts'
export { getDataDir, getDataPath, prepareDataDir } from './dataDir.ts'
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

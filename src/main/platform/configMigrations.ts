import type { JsonObject } from '@loomdesk/engine-shared'

export const CONFIG_VERSION_KEY = '__loomdeskConfigVersion'
export const CURRENT_CONFIG_VERSION = 2

/** Brings a configuration as it was read up to the current version. Keys it does not know stay as they are. */
export function migrateConfig(input: JsonObject): Record<string, unknown> {
  const version = readVersion(input)
  const migrated = version < 2 ? mergeModeMenus(input) : input
  return { ...migrated, [CONFIG_VERSION_KEY]: CURRENT_CONFIG_VERSION }
}

/** The settings without what the store keeps for itself. */
export function publicConfig(config: JsonObject): JsonObject {
  const { [CONFIG_VERSION_KEY]: _version, ...settings } = config
  return settings
}

function readVersion(config: JsonObject): number {
  if (!Object.hasOwn(config, CONFIG_VERSION_KEY)) return CURRENT_CONFIG_VERSION
  const version = config[CONFIG_VERSION_KEY]
  if (!isVersion(version)) throw new Error('config schema version is invalid')
  if (version > CURRENT_CONFIG_VERSION) {
    throw new Error(`config schema version ${version} is newer than supported ${CURRENT_CONFIG_VERSION}`)
  }
  return version
}

function isVersion(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 1
}

/** Version 2 has one menu for what version 1 chose as permission mode and as session mode. */
function mergeModeMenus(config: JsonObject): JsonObject {
  if (!Object.hasOwn(config, 'defaultPermissionMode')) return config
  const { defaultPermissionMode, ...settings } = config
  return { ...settings, defaultMode: translateMode(defaultPermissionMode) }
}

function translateMode(permissionMode: unknown): string {
  if (permissionMode === 'bypass') return 'yolo'
  return permissionMode === 'auto_edit' ? 'auto' : 'ask'
}

import { basename, dirname, join, resolve } from 'node:path'
import { resolveDefaultHomeDir } from '@loomdesk/engine-shared'

const SETTINGS_FOLDER = 'settings'

/** Where the engine keeps what belongs to a person and to no program that uses it. */
export function resolveTarvoDataDir(): string {
  const chosen = process.env.TARVO_DATA_DIR?.trim()
  if (chosen) return resolve(chosen)
  const home = resolveDefaultHomeDir()
  if (home === undefined)
    throw new Error('This person has no home folder. Set TARVO_DATA_DIR to a folder for the engine.')
  return join(home, '.tarvo', 'data')
}

export function resolveProviderSettingsPath(): string {
  return join(resolveTarvoDataDir(), SETTINGS_FOLDER, 'providers.json')
}

/** Custom providers and models are declared beside the settings. */
export function resolveModelsRegistryPath(settingsPath: string): string {
  return join(dirname(resolve(settingsPath)), 'models.json')
}

/** An earlier version has kept its settings in the folder above. Nothing: the file lies somewhere else. */
export function inferLegacyDataDir(settingsPath: string): string | undefined {
  const folder = dirname(resolve(settingsPath))
  return basename(folder) === SETTINGS_FOLDER ? dirname(folder) : undefined
}

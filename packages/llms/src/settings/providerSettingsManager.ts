import { chmodSync } from 'node:fs'
import { dirname } from 'node:path'
import {
  readJsonFile,
  removeHalfWrittenFiles,
  withFileLockSync,
  writeJsonAtomic,
} from '@loomdesk/engine-shared/storage'
import type { ProviderSettingsStore, SavedProviderSettings, SaveOptions } from '../config/providerSettings.ts'
import { getProviderAuthHandler } from '../oauth/authHandlers.ts'
import { ensureCustomProvidersLoadedSync, registerProviderSettingsProvider } from './customProviders.ts'
import { migrateLegacyProviderSettings } from './legacyMigration.ts'
import { inferLegacyDataDir, resolveProviderSettingsPath } from './settingsPaths.ts'
import {
  ProviderSettingsSchemaTyped,
  type StoredProviderSettings,
  StoredProviderSettingsSchema,
} from './storedSettings.ts'

/** Others on this machine must not read the keys. */
const OWNER_ONLY = 0o600

interface Options {
  filePath?: string
  /** Where an earlier version has kept its settings. They are taken over when there are none yet. */
  dataDir?: string
}

/**
 * Keeps what a person has chosen for each provider, with keys and sign-ins, in a file that all programs of the engine share.
 * So it looks at the file for every question.
 */
export class ProviderSettingsManager implements ProviderSettingsStore {
  readonly filePath: string
  readonly dataDir: string | undefined
  /** Why the file could not be read at first. It has been moved aside then, and the providers in it are missing. */
  readonly readError: Error | undefined

  constructor({ filePath, dataDir }: Options = {}) {
    this.filePath = filePath ?? resolveProviderSettingsPath()
    this.dataDir = dataDir ?? inferLegacyDataDir(this.filePath)
    if (this.dataDir !== undefined || filePath === undefined) migrateLegacyProviderSettings(this, this.dataDir)
    ensureCustomProvidersLoadedSync(this)
    try {
      this.read()
    } catch (error) {
      this.readError = error instanceof Error ? error : new Error(String(error), { cause: error })
    }
    try {
      chmodSync(this.filePath, OWNER_ONLY)
    } catch {
      // There is none yet, or it belongs to another user.
    }
  }

  getFilePath(): string {
    return this.filePath
  }

  /** Makes the providers that people have added known to the engine, too. Fails for a damaged file, which is kept elsewhere. */
  read(): StoredProviderSettings {
    let state: StoredProviderSettings = { providers: {} }
    let refusal: Error | undefined
    readJsonFile(this.filePath, {
      validate(value) {
        const { data, error } = StoredProviderSettingsSchema.safeParse(value)
        refusal = error
        state = data ?? state
        return error === undefined
      },
      onCorrupt: ({ error, preservedPath }) => {
        throw corruptSettingsError(this.filePath, preservedPath, { cause: refusal ?? error })
      },
    })
    for (const { settings } of Object.values(state.providers)) registerProviderSettingsProvider(settings)
    return state
  }

  getProviderSettings(providerId: string): SavedProviderSettings | undefined {
    return this.resolveProviderSettings(this.read(), providerId)
  }

  /** What holds for a provider. One that shares the sign-in of another has that one's key and address, too. */
  resolveProviderSettings(state: StoredProviderSettings, providerId: string): SavedProviderSettings | undefined {
    const direct = findSettings(state, providerId)
    const storageId = getProviderAuthHandler(providerId)?.storageProviderId
    const shared = storageId === undefined || storageId === providerId ? undefined : findSettings(state, storageId)
    if (!shared) return direct
    const { auth, apiKey, baseUrl } = shared
    return ProviderSettingsSchemaTyped.parse({
      ...(auth && { auth }),
      ...(apiKey && { apiKey }),
      ...(baseUrl && { baseUrl }),
      ...direct,
      provider: providerId,
    })
  }

  /** Replaces all that was chosen for the provider. */
  saveProviderSettings(settings: SavedProviderSettings, options?: SaveOptions): StoredProviderSettings {
    return withFileLockSync(this.filePath, () => this.saveProviderSettingsLocked(settings, options))
  }

  /** For callers that already have the lock on the file. */
  saveProviderSettingsLocked(
    settings: SavedProviderSettings,
    { setLastUsed = true, tokenSource }: SaveOptions = {},
  ): StoredProviderSettings {
    const checked = ProviderSettingsSchemaTyped.parse(settings)
    const state = this.read()
    const earlier = Object.hasOwn(state.providers, checked.provider) ? state.providers[checked.provider] : undefined
    const entry = {
      ...earlier,
      settings: checked,
      updatedAt: new Date().toISOString(),
      tokenSource: tokenSource ?? earlier?.tokenSource ?? 'manual',
    }
    const next = {
      ...state,
      providers: { ...state.providers, [checked.provider]: entry },
      ...(setLastUsed && { lastUsedProvider: checked.provider }),
    }
    // Half-written files contain keys, too.
    removeHalfWrittenFiles(dirname(this.filePath))
    writeJsonAtomic(this.filePath, next, 2, { mode: OWNER_ONLY })
    return next
  }
}

function findSettings({ providers }: StoredProviderSettings, id: string): SavedProviderSettings | undefined {
  return Object.hasOwn(providers, id) ? providers[id]?.settings : undefined
}

function corruptSettingsError(filePath: string, preservedPath: string | null, options: ErrorOptions): Error {
  const whereabouts =
    preservedPath === null
      ? 'The original file could not be preserved.'
      : `The original file was preserved at ${preservedPath}.`
  return new Error(`Could not read the provider credentials file at ${filePath}. ${whereabouts}`, options)
}

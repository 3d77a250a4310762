/*
 * Fills a new settings file from the legacy files, as long as no settings file exists. It gathers
 * candidate provider ids, reads access data, model and reasoning for each under the old names, and
 * stores the result under today's names. An endpoint of the person's own is declared in the models
 * file before the settings are written. Lookups in the legacy data need the old id, so a renamed
 * id must not be passed to them.
 */
import { existsSync } from 'node:fs'
import { isRecord, withoutUndefined } from '@loomdesk/engine-shared'
import { readJsonInPlace, withFileLockSync, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import type { SavedProviderSettings } from '../config/providerSettings.ts'
import { BUILTIN_SPECS } from '../providers/index.ts'
import {
  getDefaultModelForProvider,
  LEGACY_MODEL_SUFFIXES,
  type LegacyStorage,
  OPENAI_COMPATIBLE_PROVIDER_ID,
  readText,
  resolveLegacyCodexAuth,
  resolveLegacyCustomProviderRegistration,
  resolveLegacyStorage,
  resolveLegacyTarvoAuth,
  resolveModelForProvider,
  resolveReasoning,
} from './legacyStorage.ts'
import { resolveModelsRegistryPath } from './settingsPaths.ts'
import type { StoredProviderSettings } from './storedSettings.ts'

/** Takes over what an earlier version has stored, unless there are settings already. The old files stay. */
export function migrateLegacyProviderSettings(manager: { getFilePath(): string }, dataDir: string | undefined): void {
  const filePath = manager.getFilePath()
  if (existsSync(filePath)) return
  const legacy = resolveLegacyStorage({ dataDir })
  const settings = legacy ? readLegacyProviders(legacy) : []
  // No file is written when nothing is found, so the next start looks again.
  if (!legacy || settings.length === 0) return
  withFileLockSync(filePath, () => {
    // Another process may have finished the migration while this one waited for the lock.
    if (existsSync(filePath)) return
    // After a kill between the two writes, the next start repeats both.
    for (const entry of settings) declareCustomProvider(resolveModelsRegistryPath(filePath), entry)
    // All at once: an existing file ends the migration for good.
    writeJsonAtomic(filePath, toStoredSettings(settings, legacy), 2, { mode: 0o600 })
  })
}

function readLegacyProviders(legacy: LegacyStorage): SavedProviderSettings[] {
  const { act, plan } = readActiveProviders(legacy)
  const ids = new Set([...LEGACY_MODEL_SUFFIXES.keys(), ...BUILTIN_SPECS.map(({ id }) => id), 'openai-codex'])
  // The active providers are added even if neither list above knows them; the set removes
  // duplicates.
  for (const id of [act, plan]) if (id !== undefined) ids.add(id)
  return [...ids].flatMap((provider) => {
    const access = readAccess(legacy, provider)
    // A provider without a key can be a local server.
    if (Object.keys(access).length === 0 && provider !== act && provider !== plan) return []
    // The model chosen for act mode comes first, then the one for plan mode, then the provider's
    // default. The default is looked up under today's name, because the registry does not use the
    // old ones.
    const model =
      resolveModelForProvider(legacy, provider, 'act', act) ??
      resolveModelForProvider(legacy, provider, 'plan', plan) ??
      getDefaultModelForProvider(nameToday(provider, legacy))
    // The thinking budget was kept per mode and not per provider, so each provider taken over gets
    // the same act mode budget.
    const reasoning = resolveReasoning(legacy, provider, 'act')
    return [withoutUndefined({ provider: nameToday(provider, legacy), model, reasoning, ...access })]
  })
}

/** Some providers had other names. */
function nameToday(provider: string, legacy: LegacyStorage): string {
  switch (provider) {
    case 'openai':
      // The old id covered two cases: with an address it was the person's own endpoint, without
      // one it was OpenAI itself.
      return readAccess(legacy, provider).baseUrl ? OPENAI_COMPATIBLE_PROVIDER_ID : 'openai-native'
    case 'together':
      return 'togetherai'
    case 'fireworks':
      return 'fireworks-ai'
    default:
      return provider
  }
}

function readActiveProviders({ globalState }: LegacyStorage) {
  return { act: readText(globalState.actModeApiProvider), plan: readText(globalState.planModeApiProvider) }
}

function readAccess(
  { globalState, secrets }: LegacyStorage,
  provider: string,
): Pick<SavedProviderSettings, 'apiKey' | 'baseUrl' | 'auth'> {
  if (provider === 'openai-codex') return resolveLegacyCodexAuth(secrets) ?? {}
  // Builds the start of the old key names. 'openai' has the suffix 'OpenAiModelId', which becomes
  // 'OpenAi' and then 'openAi', so the key is read from `openAiApiKey`. An id without a suffix is
  // only camel-cased: 'gemini' leads to `geminiApiKey`.
  const name = LEGACY_MODEL_SUFFIXES.get(provider)?.replace(/ModelId$/, '') ?? provider
  const prefix =
    name.charAt(0).toLowerCase() + name.slice(1).replaceAll(/-(\w)/g, (_, letter: string) => letter.toUpperCase())
  // Absent values must not remain as keys, since readLegacyProviders counts the keys to see
  // whether anything was stored.
  return withoutUndefined({
    apiKey: readText(secrets[`${prefix}ApiKey`]),
    baseUrl: readText(globalState[`${prefix}BaseUrl`]),
    auth: provider === 'tarvo' ? resolveLegacyTarvoAuth(secrets['tarvo-oauth-credentials']) : undefined,
  })
}

function toStoredSettings(settings: readonly SavedProviderSettings[], legacy: LegacyStorage): StoredProviderSettings {
  const { act, plan } = readActiveProviders(legacy)
  const lastUsed = act ?? plan
  const updatedAt = new Date().toISOString()
  const entries = settings.map((entry) => {
    return [entry.provider, { settings: entry, updatedAt, tokenSource: entry.auth ? 'oauth' : 'manual' }]
  })
  // The provider of act mode goes before that of plan mode. Either one is among the entries,
  // because readLegacyProviders keeps active providers even without a key.
  return {
    providers: Object.fromEntries(entries),
    lastUsedProvider: lastUsed ? nameToday(lastUsed, legacy) : settings[0]?.provider,
  }
}

/** People's own declarations stay as they are. */
function declareCustomProvider(path: string, { provider, ...settings }: SavedProviderSettings): void {
  const entry = resolveLegacyCustomProviderRegistration(provider, settings)
  const reading = readJsonInPlace(path)
  // A damaged models file is left as it is; writing here would replace what the person could still
  // repair.
  if (!entry || reading.state === 'corrupt') return
  // Without an object to extend, a new one starts with version 1, as parseModelsFile accepts no
  // providers without it.
  const file = reading.state === 'read' && isRecord(reading.value) ? reading.value : { version: 1 }
  const providers = isRecord(file.providers) ? file.providers : {}
  if (Object.hasOwn(providers, provider)) return
  writeJsonAtomic(path, { ...file, providers: { ...providers, [provider]: entry } }, 2)
}

/*
 * Reads the two legacy JSON files and translates their contents into today's settings fields. Both
 * files are loaded into one object, from which the resolvers for sign-in data, models and
 * reasoning pick values by the old key names. Texts from these files pass through readText, so
 * blanks and values of a wrong type count as absent. Nothing here writes to disk.
 */
import { join } from 'node:path'
import { isRecord, type JsonObject, parseJson, type ReasoningRequest, withoutUndefined } from '@loomdesk/engine-shared'
import { readJsonInPlace } from '@loomdesk/engine-shared/storage'
import type { ProviderAuthSettings, SavedProviderSettings } from '../config/providerSettings.ts'
import { getProviderCollectionSync } from '../providers/index.ts'
import type { StoredProviderEntry } from './modelsFile.ts'
import { resolveTarvoDataDir } from './settingsPaths.ts'

/** The two files in which an earlier version has kept what people chose. */
export interface LegacyStorage {
  /**
   * Choices that are not secret, such as `actModeApiProvider`, the addresses and the models.
   */
  globalState: JsonObject
  /** Texts. */
  secrets: JsonObject
}

/**
 * The mode is the first part of many old key names: 'act' leads to `actModeApiModelId`.
 */
export type LegacyMode = 'plan' | 'act'

export const OPENAI_COMPATIBLE_PROVIDER_ID = 'openai-compatible'
const LEGACY_OPENAI_COMPATIBLE_CONTEXT_WINDOW = 128_000

/** How the old names of a provider's members go on, after the mode. */
export const LEGACY_MODEL_SUFFIXES: ReadonlyMap<string, string> = new Map([
  ['openrouter', 'OpenRouterModelId'],
  ['tarvo', 'TarvoModelId'],
  ['openai', 'OpenAiModelId'],
  ['ollama', 'OllamaModelId'],
  ['lmstudio', 'LmStudioModelId'],
  ['litellm', 'LiteLlmModelId'],
  ['requesty', 'RequestyModelId'],
  ['together', 'TogetherModelId'],
  ['fireworks', 'FireworksModelId'],
  ['sapaicore', 'SapAiCoreModelId'],
  ['groq', 'GroqModelId'],
  ['baseten', 'BasetenModelId'],
  ['huggingface', 'HuggingFaceModelId'],
  ['huawei-cloud-maas', 'HuaweiCloudMaasModelId'],
  ['oca', 'OcaModelId'],
  ['aihubmix', 'AihubmixModelId'],
  ['hicap', 'HicapModelId'],
  ['nousResearch', 'NousResearchModelId'],
  ['vercel-ai-gateway', 'VercelAiGatewayModelId'],
])

/** Nothing: there are no such files. They stay as they are, since other programs have files of the same names. */
export function resolveLegacyStorage({
  dataDir = resolveTarvoDataDir(),
  globalStatePath = join(dataDir, 'globalState.json'),
  secretsPath = join(dataDir, 'secrets.json'),
}: { dataDir?: string; globalStatePath?: string; secretsPath?: string } = {}): LegacyStorage | undefined {
  // One of the files is enough. The other becomes an empty object, so callers can look up keys in
  // both without a check.
  const [globalState, secrets] = [globalStatePath, secretsPath].map(readObject)
  return globalState || secrets ? { globalState: globalState ?? {}, secrets: secrets ?? {} } : undefined
}

function readObject(path: string): JsonObject | undefined {
  const reading = readJsonInPlace(path)
  // A missing file, damaged JSON and a value that is no object, such as a list, all end as
  // undefined.
  return reading.state === 'read' && isRecord(reading.value) ? reading.value : undefined
}

export function resolveLegacyTarvoAuth(raw: unknown): ProviderAuthSettings | undefined {
  // The secret is a text that holds JSON itself, so it needs a parse of its own. The old `idToken`
  // serves as the access token, and a field that is missing or of a wrong type is left out without
  // losing the others.
  const stored = parseJson(readText(raw) ?? '')
  if (!isRecord(stored)) return undefined
  const { idToken, refreshToken, expiresAt, userInfo } = stored
  return withoutUndefined({
    accessToken: readText(idToken),
    refreshToken: readText(refreshToken),
    expiresAt: typeof expiresAt === 'number' && Number.isFinite(expiresAt) ? toMilliseconds(expiresAt) : undefined,
    accountId: isRecord(userInfo) ? readText(userInfo.id) : undefined,
  })
}

/** Some versions have stored seconds. */
function toMilliseconds(time: number): number {
  // The limit tells the units apart: as seconds it lies in the year 2286, as milliseconds in April
  // 1970. So 1_700_000_000 becomes 1_700_000_000_000, and a time already in milliseconds stays.
  return time < 10_000_000_000 ? time * 1000 : time
}

export function resolveLegacyCodexAuth(
  secrets: JsonObject,
): Pick<SavedProviderSettings, 'apiKey' | 'auth'> | undefined {
  const stored = parseJson(readText(secrets['openai-codex-oauth-credentials']) ?? '')
  if (!isRecord(stored)) return undefined
  const [accessToken, refreshToken, accountId] = [stored.access_token, stored.refresh_token, stored.accountId].map(
    readText,
  )
  // An object without any of the three counts as no sign-in, so the provider is not taken over on
  // its account.
  if (!accessToken && !refreshToken && !accountId) return undefined
  // The access token is stored twice, as the key for requests and beside the refresh token in
  // `auth`.
  return withoutUndefined({ apiKey: accessToken, auth: withoutUndefined({ accessToken, refreshToken, accountId }) })
}

export function resolveModelForProvider(
  { globalState }: Pick<LegacyStorage, 'globalState'>,
  providerId: string,
  mode: LegacyMode,
  activeProviderForMode: string | undefined,
): string | undefined {
  const suffix = LEGACY_MODEL_SUFFIXES.get(providerId)
  // For 'openai' in act mode this reads `actModeOpenAiModelId`, where ' llama ' gives 'llama'.
  const own = suffix && readText(globalState[`${mode}Mode${suffix}`])
  if (own) return own
  // Providers without a key name of their own shared this one. Its value belongs to whichever
  // provider was active in the mode, so it must not be given to another.
  return providerId === activeProviderForMode ? readText(globalState[`${mode}ModeApiModelId`]) : undefined
}

export function resolveReasoning(
  { globalState }: Pick<LegacyStorage, 'globalState'>,
  providerId: string,
  mode: LegacyMode,
): ReasoningRequest | undefined {
  const budget = globalState[`${mode}ModeThinkingBudgetTokens`]
  const names = ['actModeReasoningEffort', 'planModeReasoningEffort']
  // A provider's own names go to the front, because the search below takes the first that holds a
  // text.
  if (providerId === 'oca') names.unshift('actModeOcaReasoningEffort', 'planModeOcaReasoningEffort')
  if (providerId === 'gemini') names.unshift('geminiActModeThinkingLevel', 'geminiPlanModeThinkingLevel')
  // The search ends at the first text, even if it is no accepted level. 'HIGH' is then dropped
  // below because the comparison respects case, and the names after it are not tried.
  const effort = names.map((name) => readText(globalState[name])).find(Boolean)
  const reasoning = withoutUndefined({
    effort: effort && ['none', 'low', 'medium', 'high', 'xhigh'].includes(effort) ? effort : undefined,
    budgetTokens: typeof budget === 'number' && Number.isInteger(budget) && budget > 0 ? budget : undefined,
  })
  // Undefined instead of an empty object keeps `reasoning` out of the stored settings.
  return Object.keys(reasoning).length > 0 ? reasoning : undefined
}

export function getDefaultModelForProvider(providerId: string): string | undefined {
  const { provider, models = {} } = getProviderCollectionSync(providerId) ?? {}
  const preferred = provider?.defaultModelId
  // The declared default counts only if it is among the models; otherwise the first model is
  // taken, and an unknown provider gives undefined.
  return preferred !== undefined && Object.hasOwn(models, preferred) ? preferred : Object.keys(models)[0]
}

/** Earlier versions knew one endpoint of the person's own, by its address and a model. */
export function resolveLegacyCustomProviderRegistration(
  providerId: string,
  { baseUrl, model }: Pick<SavedProviderSettings, 'baseUrl' | 'model'>,
): StoredProviderEntry | undefined {
  // Both the address and the model are needed, since an entry without an address would only add
  // models to an existing provider.
  if (providerId !== OPENAI_COMPATIBLE_PROVIDER_ID || !baseUrl || !model) return undefined
  const contextWindow = LEGACY_OPENAI_COMPATIBLE_CONTEXT_WINDOW
  const capabilities = ['streaming', 'tools', 'images']
  return {
    provider: { name: 'OpenAI Compatible', baseUrl, defaultModelId: model },
    models: { [model]: { id: model, name: model, contextWindow, maxInputTokens: contextWindow, capabilities } },
  }
}

export function readText(value: unknown): string | undefined {
  // An empty text is falsy like a failed type check, so both come out as undefined.
  return (typeof value === 'string' && value.trim()) || undefined
}

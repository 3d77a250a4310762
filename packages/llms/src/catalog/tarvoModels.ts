import { isRecord, type ModelInfo, withoutUndefined } from '@loomdesk/engine-shared'
import { getTarvoEnvironmentConfig } from '../config/tarvoEnvironment.ts'
import { getGeneratedModelsForProvider, type ModelMap } from './generatedCatalog.ts'
import { loadModelCatalog, MODEL_CATALOG_URL } from './liveCatalog.ts'
import { fallbackModelInfo } from './modelInfo.ts'

/** The models that the account service recommends to people with a plan. */
export const TARVO_PASS_PROVIDER_ID = 'tarvo-pass'

const LOAD_TIMEOUT_MS = 60_000

/** How the ids of one gateway begin where another one calls the same makers differently. */
interface AliasRule {
  aliasPrefix: string
  canonicalPrefix: string
}

const VERCEL_OPENROUTER_MODEL_ID_ALIAS_RULES: readonly AliasRule[] = [
  { aliasPrefix: 'alibaba/', canonicalPrefix: 'qwen/' },
  { aliasPrefix: 'meta/', canonicalPrefix: 'meta-llama/' },
  { aliasPrefix: 'mistral/', canonicalPrefix: 'mistralai/' },
  { aliasPrefix: 'xai/', canonicalPrefix: 'x-ai/' },
  { aliasPrefix: 'zai/', canonicalPrefix: 'z-ai/' },
]

/** The models of two gateways, which an account service passes on, each under one id. */
export function buildTarvoModels(): ModelMap {
  const rules = VERCEL_OPENROUTER_MODEL_ID_ALIAS_RULES
  const vercel = Object.entries(getGeneratedModelsForProvider('vercel-ai-gateway'))
  const canonical = vercel.filter(([id]) => !rules.some(({ aliasPrefix }) => id.startsWith(aliasPrefix)))
  return preferCanonicalModelIds(
    { ...getGeneratedModelsForProvider('openrouter'), ...Object.fromEntries(canonical) },
    rules,
  )
}

/** Leaves out a model that is there under its canonical id as well. */
export function preferCanonicalModelIds(models: Readonly<ModelMap>, rules: readonly AliasRule[]): ModelMap {
  const hasTwin = (id: string) =>
    rules.some(
      ({ aliasPrefix, canonicalPrefix }) =>
        id.startsWith(aliasPrefix) && Object.hasOwn(models, canonicalPrefix + id.slice(aliasPrefix.length)),
    )
  return Object.fromEntries(Object.entries(models).filter(([id]) => !hasTwin(id)))
}

/** The public catalogue's models, and those that the account service recommends. What cannot be loaded is left out. */
export async function fetchLiveProviderModels(
  url = MODEL_CATALOG_URL,
  fetcher: typeof fetch = fetch,
): Promise<Record<string, ModelMap>> {
  const [catalog = {}, payload] = await Promise.all([
    loadModelCatalog(url, { fetch: fetcher }).catch(() => undefined),
    fetchTarvoRecommendedModelsPayload(fetcher).catch(() => undefined),
  ])
  return { ...catalog, ...normalizeTarvoRecommendedProviderModels(payload, catalog.openrouter) }
}

async function fetchTarvoRecommendedModelsPayload(fetcher: typeof fetch = fetch): Promise<unknown> {
  const { apiBaseUrl } = getTarvoEnvironmentConfig()
  if (!apiBaseUrl) throw new Error('There is no account service: TARVO_API_BASE_URL is not set.')
  const url = `${apiBaseUrl}/api/v1/ai/tarvo/recommended-models`
  const response = await fetcher(url, { signal: AbortSignal.timeout(LOAD_TIMEOUT_MS) })
  if (response.ok) return response.json()
  await response.body?.cancel()
  throw new Error(`Failed to load Tarvo recommended models from ${url}: HTTP ${response.status}`)
}

/** The account service only names its models. What they can do is known of the same ones at OpenRouter. */
function normalizeTarvoRecommendedProviderModels(
  payload: unknown,
  openRouterModels: Readonly<ModelMap> = {},
): Record<string, ModelMap> {
  const listed = isRecord(payload) && Array.isArray(payload.tarvoPass) ? payload.tarvoPass : []
  const entries = listed.filter(isRecommendedModel)
  if (entries.length === 0) return {}
  const known = buildModelsNameMap(openRouterModels)
  const models = entries.map(({ id, name, description }) => {
    const info = withoutUndefined({ name, ...findORModelCapabilities({ id, name }, known), id, description })
    return [id, info] as const
  })
  return { [TARVO_PASS_PROVIDER_ID]: Object.fromEntries(models) }
}

interface RecommendedModel {
  id: string
  name?: string
  description?: string
}

function isRecommendedModel(entry: unknown): entry is RecommendedModel {
  if (!isRecord(entry) || typeof entry.id !== 'string' || entry.id === '') return false
  return [entry.name, entry.description].every((text) => text === undefined || typeof text === 'string')
}

function buildModelsNameMap(models: Readonly<ModelMap>): Map<string, ModelInfo> {
  return new Map(
    Object.values(models).flatMap((info) => [info.id, info.name ?? info.id].map((name) => [normalizeName(name), info])),
  )
}

function findORModelCapabilities(
  { id, name = id }: RecommendedModel,
  known: Map<string, ModelInfo>,
): Partial<ModelInfo> {
  const found = known.get(normalizeName(id)) ?? known.get(normalizeName(name))
  if (found) return found
  const { name: _, ...defaults } = fallbackModelInfo(id, { id, family: 'openai-compatible' })
  return defaults
}

/** Names may begin with the maker: "Anthropic: Claude Opus 5.5" and "anthropic/claude-opus-5.5". */
function normalizeName(name: string): string {
  return name
    .toLowerCase()
    .replace(/^[^/:]+[/:]\s*/, '')
    .replaceAll(/[^a-z\d]+/g, '-')
}

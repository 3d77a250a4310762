import type { ModelInfo } from '@loomdesk/engine-shared'
import { GENERATED_PROVIDER_MODELS } from './generatedModels.ts'

/** Models by their ids, in the order in which people see them. */
export type ModelMap = Record<string, ModelInfo>

/** The providers that the catalogues list under another id. */
const PROVIDER_IDS_MAP: readonly { runtimeProviderId: string; generatedProviderId?: string }[] = [
  { runtimeProviderId: 'openai-native', generatedProviderId: 'openai' },
  { runtimeProviderId: 'gemini', generatedProviderId: 'google' },
  { runtimeProviderId: 'vertex', generatedProviderId: 'google-vertex' },
  { runtimeProviderId: 'bedrock', generatedProviderId: 'amazon-bedrock' },
  { runtimeProviderId: 'nousResearch', generatedProviderId: 'nousresearch' },
  { runtimeProviderId: 'vercel-ai-gateway', generatedProviderId: 'vercel' },
  // An agent on the command line already has that name.
  { runtimeProviderId: 'opencode-zen', generatedProviderId: 'opencode' },
]

const sortedModels = new Map<string, ModelMap>()

/** One provider's models, the newest first. All callers share the answer. */
export function getGeneratedModelsForProvider(providerId: string): Readonly<ModelMap> {
  let models = sortedModels.get(providerId)
  if (!models) {
    models = sortModelsByReleaseDate(GENERATED_PROVIDER_MODELS.providers[providerId] ?? {})
    sortedModels.set(providerId, models)
  }
  return models
}

/** The ids under which a catalogue may list a provider's models. */
export function resolveProviderModelCatalogKeys(providerId: string): string[] {
  const keys = PROVIDER_IDS_MAP.filter(({ runtimeProviderId, generatedProviderId }) =>
    [runtimeProviderId, generatedProviderId].includes(providerId),
  ).map(({ generatedProviderId }) => generatedProviderId)
  return [...new Set([...keys, providerId])].filter((key) => key !== undefined)
}

export function sortModelsByReleaseDate(models: Readonly<ModelMap>): ModelMap {
  const sorted = Object.entries(models).toSorted(
    ([idA, a], [idB, b]) => parseReleaseDate(b.releaseDate) - parseReleaseDate(a.releaseDate) || idA.localeCompare(idB),
  )
  return Object.fromEntries(sorted)
}

/** A model without a readable date counts as the oldest. */
function parseReleaseDate(date: string | undefined): number {
  return Date.parse(date ?? '') || 0
}

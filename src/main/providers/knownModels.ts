import { getBuiltinProviderModels, getGeneratedProviderModels, getImmutableModelContext } from '@loomdesk/engine-llms'
import type { ModelInfo } from '@loomdesk/engine-shared'
import type { ModelCapabilities, ReasoningSupport } from '@loomdesk/ipc/areas/provider'

type ModelsByProvider = Readonly<Record<string, Readonly<Record<string, ModelInfo>>>>

const findGenerated = indexModels(getGeneratedProviderModels())
const findBuiltin = indexModels(getBuiltinProviderModels())

const DEEPSEEK_WITH_EFFORTS = new Set(['deepseek-flash', 'deepseek-v4-flash', 'deepseek-v4-pro'])

/** What the engine brings along about a model, whoever serves it. */
export function findCatalogModel(modelId: string): ModelInfo | undefined {
  return findGenerated(modelId) ?? findBuiltin(modelId)
}

/** How all models of a family think, for providers that publish nothing about it. */
export function lookupStableModelReasoning(modelId: string): ReasoningSupport | undefined {
  const id = modelId.trim().toLowerCase()
  if (/^(?:anthropic\/)?claude-/.test(id)) {
    return { effortLevels: ['low', 'medium', 'high', 'xhigh', 'max'], canDisableThinking: false }
  }
  if (DEEPSEEK_WITH_EFFORTS.has(bareName(id))) {
    return { effortLevels: ['low', 'high', 'max'], canDisableThinking: true }
  }
  return undefined
}

/** What a model can do. What its provider reports counts before the catalogue, and what the person says before both. */
export function resolveModelCapabilities(
  modelId: string,
  reported: readonly string[] | undefined,
  declaredVision: 'yes' | 'no' | undefined,
): ModelCapabilities {
  const id = modelId.trim()
  const listed = reported?.length ? reported : findCatalogModel(id)?.capabilities
  const capabilities = new Set(listed)
  if (declaredVision === 'yes') capabilities.add('images')
  if (declaredVision === 'no') capabilities.delete('images')
  return {
    known: listed !== undefined || declaredVision !== undefined,
    capabilities: [...capabilities],
    ...getImmutableModelContext(id),
    ...lookupStableModelReasoning(id),
  }
}

/** Finds models by their exact id, else by what stands behind its last slash: routers put the maker's name before it. */
function indexModels(providers: ModelsByProvider): (modelId: string) => ModelInfo | undefined {
  const byId = new Map<string, ModelInfo>()
  const byBareName = new Map<string, ModelInfo>()
  for (const [id, model] of Object.values(providers).flatMap((models) => Object.entries(models))) {
    if (!byId.has(id)) byId.set(id, model)
    if (!byBareName.has(bareName(id))) byBareName.set(bareName(id), model)
  }
  return (modelId) => byId.get(modelId) ?? byBareName.get(modelId)
}

function bareName(modelId: string): string {
  return modelId.slice(modelId.lastIndexOf('/') + 1)
}

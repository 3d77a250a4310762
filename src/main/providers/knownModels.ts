import { getKnownModels } from '@loomdesk/engine-llms'
import type { ModelInfo } from '@loomdesk/engine-shared'
import type { ReasoningSupport } from '@loomdesk/ipc/areas/provider'

type FindModel = (modelId: string) => ModelInfo | undefined

const DEEPSEEK_WITH_EFFORTS = new Set(['deepseek-flash', 'deepseek-v4-flash', 'deepseek-v4-pro'])

let indexed: { models: object; findAny: FindModel; findPriced: FindModel } | undefined

/** What the catalogue says of a model: of the service's own one, if it lists that, else of the first one of its name. */
export function findCatalogModel(modelId: string, service = ''): ModelInfo | undefined {
  return findOwnModel(modelId, service) ?? readIndex().findAny(modelId)
}

/**
 * Finds a model with its price in the catalogue. Where its own service names no price, that of another service counts.
 */
export function findCatalogPrice(
  modelId: string,
  service = '',
): Pick<ModelInfo, 'pricing' | 'pricingWindows'> | undefined {
  const own = findOwnModel(modelId, service)
  return own?.pricing ? own : readIndex().findPriced(modelId)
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

function findOwnModel(modelId: string, service: string): ModelInfo | undefined {
  const models = getKnownModels()[service]
  return models && Object.hasOwn(models, modelId) ? models[modelId] : undefined
}

/** Built anew when the catalogue has changed. */
function readIndex() {
  const models = getKnownModels()
  if (indexed?.models !== models) {
    const all = Object.values(models).flatMap((listed) => Object.values(listed))
    indexed = { models, findAny: indexModels(all), findPriced: indexModels(all.filter(({ pricing }) => pricing)) }
  }
  return indexed
}

/** Finds models by their exact id, else by what stands behind its last slash: routers put the maker's name before it. */
function indexModels(models: readonly ModelInfo[]): FindModel {
  const byId = new Map<string, ModelInfo>()
  const byBareName = new Map<string, ModelInfo>()
  for (const model of models) {
    if (!byId.has(model.id)) byId.set(model.id, model)
    if (!byBareName.has(bareName(model.id))) byBareName.set(bareName(model.id), model)
  }
  return (modelId) => byId.get(modelId) ?? byBareName.get(modelId)
}

function bareName(modelId: string): string {
  return modelId.slice(modelId.lastIndexOf('/') + 1)
}

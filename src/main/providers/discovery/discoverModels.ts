import { getDefaultBaseUrl, nameService } from '../modelServices.ts'
import { PROVIDER_PROFILES } from '../providerProfiles.ts'
import { discoverFromCatalog } from './catalogModels.ts'
import type { DiscoveredModel, DiscoveryRequest } from './discoveredModel.ts'
import { isAboutPath } from './explainFailure.ts'
import { withVersion } from './version.ts'

export interface Discovery {
  models: DiscoveredModel[]
  /** Where the provider answers, if that is not the address that the person has entered. */
  otherAddress?: string
}

/** Asks a provider which models it serves now, and keeps nothing. */
export async function discoverModels(request: DiscoveryRequest): Promise<Discovery> {
  try {
    return { models: await listModels(request) }
  } catch (error) {
    const { type, baseUrl } = request.record
    const service = nameService(request.record)
    // Some services answer where they should, but list nothing.
    if (isAboutPath(error) && baseUrl === getDefaultBaseUrl(service)) {
      return { models: await discoverFromCatalog(service).catch(() => Promise.reject(error)) }
    }
    // The others find their list with and without it.
    const mayLackVersion = type === 'openai-compatible' || type === 'openai'
    const otherAddress = mayLackVersion && isAboutPath(error) ? withVersion(baseUrl) : undefined
    if (!otherAddress) throw error
    const models = await listModels({ ...request, record: { ...request.record, baseUrl: otherAddress } }).catch(() => {
      throw error
    })
    return { models, otherAddress }
  }
}

async function listModels(request: DiscoveryRequest): Promise<DiscoveredModel[]> {
  const models = await PROVIDER_PROFILES[request.record.type].listModels(request)
  const seen = new Set<string>()
  return models.filter(({ id }) => !seen.has(id) && seen.add(id))
}

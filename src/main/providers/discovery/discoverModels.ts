import type { ProviderType } from '@loomdesk/ipc/areas/provider'
import { fetchJson } from '../fetchJson.ts'
import { getDefaultBaseUrl } from '../providerCatalog.ts'
import { refuse } from '../refuse.ts'
import { listAnthropicModels } from './anthropicModels.ts'
import type { DiscoveredModel, DiscoveryRequest } from './discoveredModel.ts'
import { explainLocalFailure, explainServerFailure, isAboutPath } from './explainFailure.ts'
import { listOllamaModels } from './ollamaModels.ts'
import { parseOpenAiModelList } from './openAiModels.ts'
import { withoutVersion, withVersion } from './version.ts'

const DISCOVERIES: Record<ProviderType, (request: DiscoveryRequest) => Promise<DiscoveredModel[]>> = {
  anthropic: listAnthropicModels,
  openai: listOpenAiModels,
  'openai-compatible': (request) => listCompatibleModels(request.record.baseUrl, request),
  ollama: listOllamaModels,
  lmstudio: listLmStudioModels,
}

interface Discovery {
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
  const models = await DISCOVERIES[request.record.type](request)
  const seen = new Set<string>()
  return models.filter(({ id }) => !seen.has(id) && seen.add(id))
}

/** What OpenAI lists besides the models that one can talk to. */
const OTHER_OPENAI_MODEL =
  /embedding|moderation|whisper|tts|transcribe|realtime|audio|dall-e|image|sora|babbage|davinci/

async function listOpenAiModels(request: DiscoveryRequest): Promise<DiscoveredModel[]> {
  const models = await listCompatibleModels(request.record.baseUrl ?? getDefaultBaseUrl('openai-native'), request)
  return models.filter(({ id }) => !OTHER_OPENAI_MODEL.test(id))
}

async function listCompatibleModels(
  baseUrl: string | undefined,
  { record, apiKey, signal }: DiscoveryRequest,
): Promise<DiscoveredModel[]> {
  if (!baseUrl) {
    const message = 'This provider has no baseUrl configured — set one before discovering models.'
    throw refuse('baseUrl-missing', message)
  }
  const headers = apiKey ? { ...record.headers, authorization: `Bearer ${apiKey}` } : record.headers
  try {
    return parseOpenAiModelList(await fetchJson(`${baseUrl.replace(/\/+$/, '')}/models`, { headers, signal }))
  } catch (error) {
    throw explainServerFailure(baseUrl, apiKey, error)
  }
}

async function listLmStudioModels({ record, signal }: DiscoveryRequest): Promise<DiscoveredModel[]> {
  const baseUrl = record.baseUrl ?? getDefaultBaseUrl('lmstudio') ?? ''
  const url = `${withoutVersion(baseUrl)}/v1/models`
  try {
    return parseOpenAiModelList(await fetchJson(url, { headers: record.headers, signal }))
  } catch (error) {
    throw explainLocalFailure('LM Studio', baseUrl, error)
  }
}

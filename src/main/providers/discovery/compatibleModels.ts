/*
 * Lists the models of services that answer in the OpenAI format, whether hosted or run by the
 * person. The exported functions differ in their default address, in whether they filter the list
 * and in how they explain a failure; two of them share one fetch.
 */
import { fetchJson } from '../fetchJson.ts'
import { getDefaultBaseUrl } from '../modelServices.ts'
import { refuse } from '../refuse.ts'
import { type DiscoveredModel, type DiscoveryRequest, readHeaders } from './discoveredModel.ts'
import { explainLocalFailure, explainServerFailure } from './explainFailure.ts'
import { parseOpenAiModelList } from './openAiModels.ts'
import { withoutVersion } from './version.ts'

/** What services list besides the models that one can talk to. */
export const OTHER_MODEL =
  /embedding|moderation|whisper|tts|transcribe|realtime|audio|dall-e|image|sora|babbage|davinci/

export async function listOpenAiModels(request: DiscoveryRequest): Promise<DiscoveredModel[]> {
  const models = await listModelsAt(request.record.baseUrl ?? getDefaultBaseUrl('openai-native'), request)
  // The pattern matches anywhere in an id, so 'gpt-4o-audio-preview' goes because of 'audio'. It
  // is case-sensitive.
  return models.filter(({ id }) => !OTHER_MODEL.test(id))
}

/**
 * Nothing is filtered here, so embedding models of such a service stay in the list.
 */
export function listCompatibleModels(request: DiscoveryRequest): Promise<DiscoveredModel[]> {
  const { baseUrl, type } = request.record
  return listModelsAt(baseUrl ?? getDefaultBaseUrl(type), request)
}

export async function listLmStudioModels(request: DiscoveryRequest): Promise<DiscoveredModel[]> {
  const { record, apiKey, signal } = request
  const baseUrl = record.baseUrl ?? getDefaultBaseUrl('lmstudio') ?? ''
  // Adds "/v1" itself after withoutVersion, whereas listModelsAt takes the version as the address
  // gives it.
  const url = `${withoutVersion(baseUrl)}/v1/models`
  try {
    return parseOpenAiModelList(await fetchJson(url, { headers: readHeaders(request), signal }))
  } catch (error) {
    throw explainLocalFailure('LM Studio', baseUrl, apiKey, error)
  }
}

async function listModelsAt(baseUrl: string | undefined, request: DiscoveryRequest): Promise<DiscoveredModel[]> {
  const { apiKey, signal } = request
  // Also catches an empty string. It stands before the try, or the refusal would be reworded as an
  // unreachable server.
  if (!baseUrl) {
    const message = 'This provider has no baseUrl configured — set one before discovering models.'
    throw refuse('baseUrl-missing', message)
  }
  try {
    // Slashes at the end are cut first, so an address ending in "/v1//" is asked at "/v1/models".
    return parseOpenAiModelList(
      await fetchJson(`${baseUrl.replace(/\/+$/, '')}/models`, { headers: readHeaders(request), signal }),
    )
  } catch (error) {
    throw explainServerFailure(baseUrl, apiKey, error)
  }
}

import { isRecord } from '@loomdesk/engine-shared'
import { fetchJson } from '../fetchJson.ts'
import { getDefaultBaseUrl } from '../modelServices.ts'
import { type DiscoveredModel, type DiscoveryRequest, readHeaders } from './discoveredModel.ts'
import { explainLocalFailure } from './explainFailure.ts'
import { readEntries, readId, readTokens } from './openAiModels.ts'
import { withoutVersion } from './version.ts'

/** The models that an Ollama server has, each with what the server says about it. */
export async function listOllamaModels(request: DiscoveryRequest): Promise<DiscoveredModel[]> {
  const { record, apiKey, signal } = request
  const root = ollamaRootUrl(record.baseUrl)
  const headers = readHeaders(request)
  const answer = await fetchJson(`${root}/api/tags`, { headers, signal }).catch((error: unknown) => {
    throw explainLocalFailure('Ollama', root, apiKey, error)
  })
  const models = readEntries(answer, 'models')
    .map((entry) => ({
      id: readId(entry.name) || readId(entry.model),
      contextLength: isRecord(entry.details) ? readTokens(entry.details.context_length) : undefined,
      remoteHost: readRemoteHost(entry),
    }))
    .filter(({ id }) => id !== '')
  return Promise.all(
    models.map(async (model) => {
      const question = { method: 'POST', body: { model: model.id }, headers, signal }
      // The list is good also without this.
      const description = await fetchJson(`${root}/api/show`, question).catch(() => undefined)
      return isRecord(description) ? describeModel(model, description) : model
    }),
  )
}

/** Models of the cloud are listed like the others, and get the whole conversation there. */
export function readRemoteHost({ remote_host: address }: Readonly<Record<string, unknown>>): string | undefined {
  if (typeof address !== 'string' || address === '') return undefined
  return URL.parse(address)?.hostname || address
}

/** Answers where a server is managed. Its address is usually given with the "/v1" under which it chats. */
export function ollamaRootUrl(baseUrl: string | undefined): string {
  return withoutVersion(baseUrl?.trim() || getDefaultBaseUrl('ollama') || '')
}

function describeModel(model: DiscoveredModel, description: Readonly<Record<string, unknown>>): DiscoveredModel {
  const contextLength = model.contextLength ?? extractOllamaShowContextLength(description.model_info)
  const { capabilities } = description
  if (!Array.isArray(capabilities)) return { ...model, contextLength }
  return {
    ...model,
    contextLength,
    capabilities: [
      'text',
      ...(capabilities.includes('vision') ? ['images'] : []),
      ...(capabilities.includes('tools') ? ['tools'] : []),
    ],
    reasoning: capabilities.includes('thinking') ? { effortLevels: [], canDisableThinking: true } : undefined,
  }
}

export function extractOllamaShowContextLength(modelInfo: unknown): number | undefined {
  if (!isRecord(modelInfo)) return undefined
  return readTokens(modelInfo[`${String(modelInfo['general.architecture'])}.context_length`])
}

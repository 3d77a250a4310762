/*
 * Asks the Gemini service for its models and keeps those that can generate content and are not of
 * another kind, such as embeddings. Each entry is turned into the common model shape, with
 * reasoning derived from a flag and the model's id.
 */
import { fetchJson } from '../fetchJson.ts'
import { getDefaultBaseUrl } from '../modelServices.ts'
import { OTHER_MODEL } from './compatibleModels.ts'
import type { DiscoveredModel, DiscoveryRequest } from './discoveredModel.ts'
import { explainServerFailure } from './explainFailure.ts'
import { readEntries, readId, readTokens } from './openAiModels.ts'

export async function listGeminiModels({ record, apiKey, signal }: DiscoveryRequest): Promise<DiscoveredModel[]> {
  const address = record.baseUrl ?? getDefaultBaseUrl('gemini') ?? ''
  // The slashes have to go first, since the second pattern finds a version only at the very end:
  // "/v1beta/" becomes "/v1beta", then nothing.
  const root = address.replace(/\/+$/, '').replace(/\/v\d\w*$/, '')
  const headers = apiKey ? { ...record.headers, 'x-goog-api-key': apiKey } : record.headers
  // Without a size, the list ends after the first fifty.
  const url = `${root}/v1beta/models?pageSize=1000`
  const answer = await fetchJson(url, { headers, signal }).catch((error: unknown) => {
    throw explainServerFailure(address, apiKey, error)
  })
  // An entry whose methods are not an array is dropped as well.
  return readEntries(answer, 'models')
    .filter(({ supportedGenerationMethods: methods }) => Array.isArray(methods) && methods.includes('generateContent'))
    .map(({ name, displayName, inputTokenLimit, thinking }) => {
      // 'models/gemini-2.5-pro' becomes 'gemini-2.5-pro'. The hyphen is a word boundary, so "pro"
      // matches below and canDisableThinking is false.
      const id = readId(name).replace(/^models\//, '')
      return {
        id,
        displayName: readId(displayName) || undefined,
        contextLength: readTokens(inputTokenLimit),
        capabilities: ['text', 'images', 'tools'],
        // The Pro models always think a little.
        reasoning: thinking
          ? { effortLevels: ['low', 'medium', 'high'], canDisableThinking: !/\bpro\b/.test(id) }
          : undefined,
      }
    })
    .filter(({ id }) => id !== '' && !OTHER_MODEL.test(id))
}

import { listOpenAICodexModels } from '@loomdesk/engine-llms'
import type { DiscoveredModel, DiscoveryRequest } from './discoveredModel.ts'

/** Lists the models of a ChatGPT plan, which differ from one person to the next. */
export async function listCodexModels({ apiKey = '', signal }: DiscoveryRequest): Promise<DiscoveredModel[]> {
  const models = await listOpenAICodexModels({ accessToken: apiKey, signal })
  return models.map(({ id, name, contextWindow, reasoningEfforts }) => ({
    id,
    displayName: name,
    contextLength: contextWindow,
    reasoningEfforts,
  }))
}

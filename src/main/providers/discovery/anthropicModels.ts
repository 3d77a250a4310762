/*
 * Asks an Anthropic account for its models and turns to the engine's catalogue where that yields
 * nothing. The answer has no guaranteed shape, so it is read field by field, and what a model can
 * do about reasoning is worked out from nested capability objects.
 */
import { isRecord } from '@loomdesk/engine-shared'
import type { ReasoningSupport } from '@loomdesk/ipc/areas/provider'
import { fetchJson } from '../fetchJson.ts'
import { getDefaultBaseUrl } from '../modelServices.ts'
import { discoverFromCatalog } from './catalogModels.ts'
import type { DiscoveredModel, DiscoveryRequest } from './discoveredModel.ts'
import { explainServerFailure } from './explainFailure.ts'
import { readEntries, readId, readTokens } from './openAiModels.ts'
import { withoutVersion } from './version.ts'

const EFFORT_LEVELS = ['low', 'medium', 'high', 'xhigh', 'max']

/**
 * The models of an account. While nothing is known of them, the catalogue stands in for an account that does not
 * answer; later that would put its list in place of the real one.
 */
export async function listAnthropicModels(request: DiscoveryRequest): Promise<DiscoveredModel[]> {
  const { record, apiKey, isTest } = request
  // Without a key only a test asks the server, so that its refusal is reported instead of being
  // hidden behind the catalogue.
  if (apiKey || isTest) {
    try {
      const models = await listAccountModels(request)
      if (models.length > 0) return models
    } catch (error) {
      // Any other failure is dropped here and the catalogue answers. An empty list is no failure,
      // so it leads to the catalogue even in a test.
      if (isTest || record.models?.length) throw error
    }
  }
  return discoverFromCatalog('anthropic')
}

async function listAccountModels({ record, apiKey, signal }: DiscoveryRequest): Promise<DiscoveredModel[]> {
  const address = record.baseUrl ?? getDefaultBaseUrl('anthropic') ?? ''
  const url = `${withoutVersion(address)}/v1/models?limit=1000`
  const key: Record<string, string> = apiKey ? { 'x-api-key': apiKey } : {}
  // Later entries win: the provider's key replaces an 'x-api-key' among the record's own headers.
  const headers = { ...record.headers, ...key, 'anthropic-version': '2023-06-01' }
  const answer = await fetchJson(url, { headers, signal }).catch((error: unknown) => {
    throw explainServerFailure(address, apiKey, error)
  })
  return readEntries(answer, 'data')
    .map((entry) => ({
      id: readId(entry.id),
      contextLength: readTokens(entry.max_input_tokens),
      reasoning: readAnthropicReasoning(entry.capabilities),
    }))
    .filter(({ id }) => id !== '')
}

function readAnthropicReasoning(capabilities: unknown): ReasoningSupport | undefined {
  const effort = readField(capabilities, 'effort')
  const enabled = readField(readField(readField(capabilities, 'thinking'), 'types'), 'enabled')
  // A level needs its own supported to be true, while the one on effort itself must merely not be
  // false. With low true and max false, and nothing said on effort, the result is ['low']. The
  // order is that of EFFORT_LEVELS, whatever the answer's.
  const effortLevels = EFFORT_LEVELS.filter(
    (level) => readField(effort, 'supported') !== false && readField(readField(effort, level), 'supported') === true,
  )
  const canDisableThinking = readField(enabled, 'supported') === true
  return effortLevels.length > 0 || canDisableThinking ? { effortLevels, canDisableThinking } : undefined
}

/**
 * Gives undefined for anything but a record, so calls can be nested without a check at each step.
 */
function readField(value: unknown, name: string): unknown {
  return isRecord(value) ? value[name] : undefined
}

import { createOpenAICompatible } from '@ai-sdk/openai-compatible'
import { isRecord, splitToolImagesMiddleware } from '@loomdesk/engine-shared'
import { wrapLanguageModel } from 'ai'
import { type ProviderModuleFactory, readStringOption, resolveApiKey, withVersion } from './providerModule.ts'
import { readReasoningDetails, returnReasoningDetails } from './reasoningDetails.ts'

export const createOpenAICompatibleProvider: ProviderModuleFactory = (settings, { provider }) => {
  const { baseUrl, headers, fetch } = settings
  if (!baseUrl) throw new Error(`The provider "${provider.name}" has no address.`)
  const apiVersion = readStringOption(settings, 'apiVersion')
  const options = {
    name: provider.id,
    baseURL: baseUrl,
    apiKey: resolveApiKey(settings),
    headers,
    // Azure wants to know for which one a request was written.
    queryParams: apiVersion === undefined ? undefined : { 'api-version': apiVersion },
    includeUsage: true,
    transformRequestBody: placeCacheMarks,
  }
  return {
    model(modelId, hooks) {
      const endpoint = createOpenAICompatible({
        ...options,
        fetch: hooks?.fetch ?? fetch,
        metadataExtractor: hooks?.onReasoningDetails && readReasoningDetails(hooks.onReasoningDetails),
      })
      return wrapLanguageModel({
        model: endpoint.chatModel(modelId),
        middleware: [returnReasoningDetails, splitToolImagesMiddleware],
      })
    },
  }
}

/** For local servers, which people know by an address without a path. */
export const createLocalServerProvider: ProviderModuleFactory = (settings, context) => {
  const { baseUrl } = settings
  return createOpenAICompatibleProvider({ ...settings, baseUrl: baseUrl && withVersion(baseUrl) }, context)
}

/**
 * Puts the marks of the prompt cache where endpoints look for them: at a part of a message. The adapter writes a message
 * of one text without parts, and the mark beside it, where it does nothing.
 */
function placeCacheMarks(body: Record<string, unknown>): Record<string, unknown> {
  const messages: unknown[] = Array.isArray(body.messages) ? body.messages : []
  return { ...body, messages: messages.map(withMarkedPart) }
}

function withMarkedPart(message: unknown): unknown {
  if (!isRecord(message) || !message.cache_control || typeof message.content !== 'string') return message
  const { cache_control: mark, content: text, ...others } = message
  return { ...others, content: [{ type: 'text', text, cache_control: mark }] }
}

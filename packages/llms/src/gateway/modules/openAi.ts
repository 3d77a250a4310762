/*
 * Both factories here end in a model of OpenAI's Responses API, and both make the adapter anew for
 * each model, so that a request's `fetch` can replace the configured one. They differ in address
 * and headers, which are fixed per provider for a plain key but built per model for a plan.
 */
import { randomUUID } from 'node:crypto'
import { createOpenAI } from '@ai-sdk/openai'
import { buildOpenAICodexHeaders } from '../../config/index.ts'
import { OPENAI_CODEX_OAUTH_CONFIG } from '../../oauth/codexConfig.ts'
import { type ProviderModuleFactory, resolveApiKey } from './providerModule.ts'

export const createOpenAIProvider: ProviderModuleFactory = (settings) => {
  const { baseUrl = 'https://api.openai.com/v1', headers, fetch } = settings
  const options = { baseURL: baseUrl, apiKey: resolveApiKey(settings) ?? '', headers }
  return {
    model: (modelId, hooks) => createOpenAI({ ...options, fetch: hooks?.fetch ?? fetch }).responses(modelId),
  }
}

/** The models of a ChatGPT plan. Its service wants to know the account, the session and the program with each request. */
export const createChatGptPlanProvider: ProviderModuleFactory = (settings) => {
  const { baseUrl = OPENAI_CODEX_OAUTH_CONFIG.modelEndpoint, headers: configHeaders, fetch } = settings
  const accessToken = resolveApiKey(settings)
  return {
    model(modelId, hooks) {
      // Built here and not once per provider, since the session comes with the request; without
      // one, each call gets a random id of its own.
      const headers = buildOpenAICodexHeaders({
        sessionId: hooks?.sessionId ?? randomUUID(),
        configHeaders,
        accessToken,
      })
      const options = { baseURL: baseUrl, apiKey: accessToken ?? '', headers, fetch: hooks?.fetch ?? fetch }
      return createOpenAI(options).responses(modelId)
    },
  }
}

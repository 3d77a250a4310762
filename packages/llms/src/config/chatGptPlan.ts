import { createHash } from 'node:crypto'
import type { GatewayProviderConfig } from '../request/index.ts'
import { deriveOpenAICodexAccountId } from './openAiCodexHeaders.ts'

/** The provider that serves the models of a ChatGPT plan. */
export const CHATGPT_PLAN = 'openai-codex'

export function isChatGptPlan({
  providerId,
  routingProviderId = providerId,
}: Pick<GatewayProviderConfig, 'providerId' | 'routingProviderId'>): boolean {
  return routingProviderId === CHATGPT_PLAN
}

/**
 * The account for which a model's thoughts are encrypted, where its service refuses those of another one. Conversations are
 * passed on, so they do not name it.
 */
export function markThinkingAccount(config: GatewayProviderConfig): string | undefined {
  const account = isChatGptPlan(config) ? deriveOpenAICodexAccountId(config.apiKey) : undefined
  return account && createHash('sha256').update(account).digest('base64url').slice(0, 12)
}

import type { ProviderManifest } from '../../request/index.ts'
import { normalizeProviderId } from '../providerId.ts'
import { createAnthropicProvider } from './anthropic.ts'
import { createOpenAIProvider } from './openAi.ts'
import { createOpenAICompatibleProvider } from './openAiCompatible.ts'
import type { ProviderModuleFactory, ProviderSettings } from './providerModule.ts'

const FACTORY_OF_CLIENT: Readonly<Record<string, ProviderModuleFactory>> = {
  openai: createOpenAIProvider,
  anthropic: createAnthropicProvider,
  'openai-compatible': createOpenAICompatibleProvider,
  gemini: refuseProvider,
  vertex: refuseProvider,
  bedrock: refuseProvider,
}

/** Finds out who speaks to a provider: its protocol or client decides, else its id. */
export function resolveFactory(
  providerId: string,
  { client = '', protocol }: { client?: string; protocol?: string } = {},
): ProviderModuleFactory {
  if (protocol === 'openai-responses') return createOpenAIProvider
  return FACTORY_OF_CLIENT[client] ?? resolveFactoryById(normalizeProviderId(providerId))
}

function resolveFactoryById(providerId: string): ProviderModuleFactory {
  switch (providerId) {
    case 'openai-native':
    case 'openai-codex':
      return createOpenAIProvider
    case 'anthropic':
    case 'minimax':
      return createAnthropicProvider
    case 'gemini':
    case 'vertex':
    case 'bedrock':
    case 'mistral':
    case 'claude-code':
    case 'openai-codex-cli':
    case 'opencode':
    case 'gemini-cli':
    case 'antigravity':
    case 'dify':
    case 'sapaicore':
      return refuseProvider
    default:
      return createOpenAICompatibleProvider
  }
}

function refuseProvider(_settings: ProviderSettings, { provider }: { provider: ProviderManifest }): never {
  throw new Error(`This version cannot reach the provider "${provider.name}".`)
}

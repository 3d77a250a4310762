/*
 * Picks the factory that will create a provider, in two steps: `resolveClient` turns id and
 * transport into the name of a client, and `resolveFactory` looks that name up. The client
 * `ai-sdk-community` is in neither table of factories, so it leads on to a lookup by provider id.
 * Where that finds nothing either, the result is a factory that throws when it is called.
 */
import type { ProviderManifest } from '../../request/index.ts'
import { normalizeProviderId } from '../providerId.ts'
import { createAnthropicProvider } from './anthropic.ts'
import { createBedrockProvider } from './bedrock.ts'
import { createDifyProvider } from './dify.ts'
import { createGoogleProvider } from './google.ts'
import { createMistralProvider } from './mistral.ts'
import { createOpenAIProvider } from './openAi.ts'
import { createOpenAICompatibleProvider } from './openAiCompatible.ts'
import type { ProviderModuleFactory, ProviderSettings } from './providerModule.ts'
import { createSapAiCoreProvider } from './sapAiCore.ts'
import { createVertexProvider } from './vertex.ts'

/** How a provider says that it is to be spoken to. */
export interface ProviderTransport {
  client?: string
  protocol?: string
}

const FACTORIES = new Map<string, ProviderModuleFactory>([
  ['openai', createOpenAIProvider],
  ['anthropic', createAnthropicProvider],
  ['openai-compatible', createOpenAICompatibleProvider],
  ['gemini', createGoogleProvider],
  ['vertex', createVertexProvider],
  ['bedrock', createBedrockProvider],
])

/** Providers whose kits others keep. */
const COMMUNITY_FACTORIES = new Map<string, ProviderModuleFactory>([
  ['mistral', createMistralProvider],
  ['dify', createDifyProvider],
  ['sapaicore', createSapAiCoreProvider],
])

/** For providers that name no client of these. All others are compatible with OpenAI. */
const CLIENT_OF_PROVIDER = new Map([
  ['openai-native', 'openai'],
  ['openai-codex', 'openai'],
  ['anthropic', 'anthropic'],
  ['minimax', 'anthropic'],
  ['gemini', 'gemini'],
  ['vertex', 'vertex'],
  ['bedrock', 'bedrock'],
  ['mistral', 'ai-sdk-community'],
  ['claude-code', 'ai-sdk-community'],
  ['openai-codex-cli', 'ai-sdk-community'],
  ['opencode', 'ai-sdk-community'],
  ['gemini-cli', 'ai-sdk-community'],
  ['antigravity', 'ai-sdk-community'],
  ['dify', 'ai-sdk-community'],
  ['sapaicore', 'ai-sdk-community'],
])

/** Finds out who speaks to a provider. */
export function resolveFactory(providerId: string, transport?: ProviderTransport): ProviderModuleFactory {
  const community = COMMUNITY_FACTORIES.get(normalizeProviderId(providerId))
  // The client goes first: `mistral` with the client `openai-compatible` gets that factory and not
  // its own. Without a transport its client is `ai-sdk-community`, which `FACTORIES` lacks, so its
  // own kit is taken; `claude-code` has none and ends at `refuseProvider`.
  return FACTORIES.get(resolveClient(providerId, transport)) ?? community ?? refuseProvider
}

/** The protocol or the client that a provider names decides, else its id. */
export function resolveClient(providerId: string, { client = '', protocol }: ProviderTransport = {}): string {
  if (protocol === 'openai-responses') return 'openai'
  // A client that `FACTORIES` does not know, the empty default included, is passed over without an
  // error, and the id decides.
  if (FACTORIES.has(client)) return client
  return CLIENT_OF_PROVIDER.get(normalizeProviderId(providerId)) ?? 'openai-compatible'
}

/**
 * Being a factory itself, it gets the context and can name the provider in the error.
 */
function refuseProvider(_settings: ProviderSettings, { provider }: { provider: ProviderManifest }): never {
  throw new Error(`This version cannot reach the provider "${provider.name}".`)
}

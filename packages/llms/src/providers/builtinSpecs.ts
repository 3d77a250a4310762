import { createAnthropicRoutingMetadata, ANTHROPIC_COMPATIBLE_ROUTE } from '../reasoning/index.ts'
import type { ProviderSpec } from './providerSpec.ts'

/** The providers that the engine can reach, in the order in which people see them. */
export const BUILTIN_SPECS: readonly ProviderSpec[] = [
  {
    id: 'anthropic',
    name: 'Anthropic',
    description: 'Claude models, from their maker',
    family: 'anthropic',
    popular: true,
    capabilities: ['reasoning', 'prompt-cache', 'tools'],
    defaultModelId: 'claude-opus-5-5',
    apiKeyEnv: ['ANTHROPIC_API_KEY'],
    docsUrl: 'https://platform.claude.com/docs',
    defaults: { baseUrl: 'https://api.anthropic.com' },
    metadata: createAnthropicRoutingMetadata(),
  },
  {
    id: 'openai-native',
    name: 'OpenAI',
    description: 'GPT models, from their maker',
    family: 'openai',
    popular: true,
    capabilities: ['reasoning', 'prompt-cache', 'tools'],
    defaultModelId: 'gpt-6-sol',
    apiKeyEnv: ['OPENAI_API_KEY'],
    docsUrl: 'https://platform.openai.com/docs',
    defaults: { baseUrl: 'https://api.openai.com/v1' },
  },
  {
    id: 'openrouter',
    name: 'OpenRouter',
    description: 'Models of many makers with one key',
    family: 'openai-compatible',
    popular: true,
    capabilities: ['reasoning', 'prompt-cache', 'tools'],
    defaultModelId: 'anthropic/claude-opus-5.5',
    apiKeyEnv: ['OPENROUTER_API_KEY'],
    docsUrl: 'https://openrouter.ai/docs',
    defaults: { baseUrl: 'https://openrouter.ai/api/v1' },
    metadata: {
      ...createAnthropicRoutingMetadata({
        promptCacheRoutes: [ANTHROPIC_COMPATIBLE_ROUTE, { matcher: 'model-family', family: 'qwen' }],
        // Reasoning has one form there for the models of all makers.
        reasoningRoutes: [],
      }),
      // A session that stays with one host finds its prompt cache there.
      stickySession: { metadataKey: 'sessionId', transport: 'json-body', field: 'session_id' },
    },
  },
  {
    id: 'deepseek',
    name: 'DeepSeek',
    description: 'DeepSeek models, from their maker',
    family: 'openai-compatible',
    capabilities: ['reasoning', 'prompt-cache', 'tools'],
    defaultModelId: 'deepseek-flash',
    apiKeyEnv: ['DEEPSEEK_API_KEY'],
    docsUrl: 'https://api-docs.deepseek.com',
    defaults: { baseUrl: 'https://api.deepseek.com/v1' },
  },
  {
    id: 'ollama',
    name: 'Ollama',
    description: 'Models on this machine or another of yours',
    family: 'openai-compatible',
    capabilities: ['reasoning', 'tools'],
    docsUrl: 'https://docs.ollama.com',
    defaults: { baseUrl: 'http://localhost:11434/v1' },
  },
  {
    id: 'lmstudio',
    name: 'LM Studio',
    description: 'Models on this machine or another of yours',
    family: 'openai-compatible',
    capabilities: ['reasoning', 'tools'],
    docsUrl: 'https://lmstudio.ai/docs',
    defaults: { baseUrl: 'http://localhost:1234/v1' },
  },
  {
    id: 'openai-compatible',
    name: 'OpenAI-compatible endpoint',
    description: 'Any service that speaks the OpenAI chat interface',
    family: 'openai-compatible',
    capabilities: ['reasoning', 'tools'],
    apiKeyEnv: ['OPENAI_COMPATIBLE_API_KEY'],
  },
]

/*
 * Builds the specs of providers that people reach through an account. Two of them come from one
 * shared builder, which fixes the family, capabilities, key variable and cache routing and lets
 * the caller add the rest. Their address is worked out from the Tarvo environment whenever it is
 * read, while the last entry is a plain literal that names no address.
 */
import { buildTarvoModels, TARVO_PASS_PROVIDER_ID } from '../catalog/index.ts'
import { getTarvoEnvironmentConfig } from '../config/tarvoEnvironment.ts'
import { ANTHROPIC_COMPATIBLE_ROUTE, createAnthropicRoutingMetadata } from '../reasoning/index.ts'
import type { ProviderMetadata } from '../request/index.ts'
import type { ProviderDefaults, ProviderSpec } from './providerSpec.ts'

const ANTHROPIC_AND_QWEN_CACHE_ROUTING_METADATA = createAnthropicRoutingMetadata({
  promptCacheRoutes: [ANTHROPIC_COMPATIBLE_ROUTE, { matcher: 'model-family', family: 'qwen' }],
})

interface TarvoLikeInput extends Pick<
  ProviderSpec,
  'id' | 'name' | 'description' | 'popular' | 'modelsProviderId' | 'modelsFactory' | 'defaultModelId'
> {
  defaults?: ProviderDefaults
  metadata?: ProviderMetadata
}

/** Something that the person's account service offers. */
function createTarvoLikeSpec({
  description = 'Tarvo API endpoint',
  defaults,
  metadata,
  ...input
}: TarvoLikeInput): ProviderSpec {
  return {
    ...input,
    description,
    family: 'openai-compatible',
    capabilities: ['reasoning', 'prompt-cache', 'tools', 'oauth'],
    apiKeyEnv: ['TARVO_API_KEY'],
    defaults: {
      ...defaults,
      // Programs may set the variable after they have loaded this.
      get baseUrl() {
        // The getter has to follow the spread of `defaults`, which would otherwise put a fixed
        // `baseUrl` in its place. Copying this object with a spread also freezes the address at
        // its value of that moment.
        const { apiBaseUrl } = getTarvoEnvironmentConfig()
        // The caller's own address wins. A missing or empty base is passed on as it is, so a bare
        // "/api/v1" never arises.
        return defaults?.baseUrl ?? (apiBaseUrl && `${apiBaseUrl}/api/v1`)
      },
    },
    metadata: { ...ANTHROPIC_AND_QWEN_CACHE_ROUTING_METADATA, ...metadata },
  }
}

/** Services to which people sign in with the account of their own organisation. */
export const ACCOUNT_SERVICES: readonly ProviderSpec[] = [
  createTarvoLikeSpec({
    id: 'tarvo',
    name: 'Tarvo',
    description: 'Models that your account service offers',
    modelsFactory: buildTarvoModels,
    defaultModelId: 'anthropic/claude-opus-5.5',
  }),
  createTarvoLikeSpec({
    id: TARVO_PASS_PROVIDER_ID,
    name: 'Tarvo Pass',
    description: 'Models that your account service recommends',
  }),
  {
    id: 'oca',
    name: 'OCA',
    family: 'openai-compatible',
    capabilities: ['reasoning', 'tools', 'oauth'],
  },
]

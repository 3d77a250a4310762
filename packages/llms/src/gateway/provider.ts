import type { ApiKeyResolver } from '@loomdesk/engine-shared'
import type { GatewayModelDefinition, GatewayProviderConfig, ProviderManifest } from '../request/index.ts'
import { cloneManifest, mergeModels } from './manifests.ts'
import { type ProviderModule, resolveApiKey } from './modules/index.ts'
import type { ProviderRegistration } from './registration.ts'

/** Headers in which keys travel. */
const SECRET_HEADER = /auth|key|token|secret|cookie/i

/** A provider as one gateway reaches it. Its module is loaded for the first request. */
export class Provider {
  /** With the configured models. */
  readonly manifest: ProviderManifest
  config: GatewayProviderConfig
  /** What no event and no log may hold. */
  secrets: readonly string[]
  readonly #resolveKey: ApiKeyResolver | undefined
  readonly #load: () => Promise<ProviderModule>
  #module: Promise<ProviderModule> | undefined
  /** The modules of earlier keys. Requests may still be under way with them. */
  readonly #formerModules: Promise<ProviderModule>[] = []

  constructor({ manifest, defaults, createProvider }: ProviderRegistration, config: GatewayProviderConfig) {
    const models = mergeModels(manifest, config)
    const settings = {
      ...defaults,
      ...config,
      baseUrl: config.baseUrl || defaults.baseUrl,
      // A key of the environment is for the provider's own address. No other may see it.
      apiKeyEnv: config.baseUrl ? undefined : defaults.apiKeyEnv,
    }
    const headers = Object.entries(config.headers ?? {}).filter(([name]) => SECRET_HEADER.test(name))
    this.manifest = { ...cloneManifest(manifest), models }
    this.config = settings
    this.secrets = [resolveApiKey(settings), ...headers.map(([, value]) => value.split(' ').at(-1))].filter(isSecret)
    this.#resolveKey = config.apiKey?.trim() ? undefined : config.apiKeyResolver
    this.#load = async () => {
      checkAddress(settings.baseUrl, manifest.name)
      return createProvider({ ...settings, apiKey: this.config.apiKey }, { provider: this.manifest })
    }
  }

  /** The model of an id, the provider's default one for none. Little is known of a model that no list holds. */
  findModel(modelId: string): GatewayModelDefinition {
    const id = modelId || this.config.defaultModelId || this.manifest.defaultModelId
    return this.manifest.models.find((model) => model.id === id) ?? { id, name: id, providerId: this.manifest.id }
  }

  /** Opens the provider for one request. The next one may need another key, and with it another module. */
  async open(): Promise<ProviderModule> {
    if (this.#resolveKey) this.#takeKey(await this.#resolveKey())
    const opening = (this.#module ??= this.#load())
    try {
      return await opening
    } catch (error) {
      if (this.#module === opening) this.#module = undefined
      throw error
    }
  }

  async dispose(): Promise<void> {
    const opened = [...this.#formerModules.splice(0), this.#module]
    this.#module = undefined
    for (const opening of opened) {
      const module = await opening?.catch(() => undefined)
      await module?.dispose?.()
    }
  }

  #takeKey(apiKey: string | undefined): void {
    if (apiKey === this.config.apiKey) return
    this.config = { ...this.config, apiKey }
    if (isSecret(apiKey)) this.secrets = [...this.secrets, apiKey]
    if (this.#module) this.#formerModules.push(this.#module)
    this.#module = undefined
  }
}

/** An address that cannot be used is named here, before it stands in an error together with a password in it. */
function checkAddress(address: string | undefined, providerName: string): void {
  if (!address) return
  const url = URL.parse(address)
  if (!url || !['http:', 'https:'].includes(url.protocol)) {
    throw new Error(`The address of the provider "${providerName}" must begin with "http://" or "https://".`)
  }
  if (url.username || url.password) {
    throw new Error(`The address of the provider "${providerName}" must not hold a name or a password.`)
  }
}

function isSecret(text: string | undefined): text is string {
  return text !== undefined && text.length > 3
}

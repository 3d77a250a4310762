import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { OAuthCredentials } from '@loomdesk/engine-llms'
import { isRecord, type ModelInfo, parseJson } from '@loomdesk/engine-shared'
import { withFileLock } from '@loomdesk/engine-shared/storage'
import {
  type ModelCapabilities,
  modelContextWindow,
  type ModelOption,
  type ProviderSummary,
  type ReasoningSupport,
  visionAuxiliaryAgent,
} from '@loomdesk/ipc/areas/provider'
import type { ConfigStore } from '../platform/index.ts'
import type { SecretStore } from '../secrets/index.ts'
import { buildModelOptions } from './modelOptions.ts'
import {
  type ModelPrice,
  resolveModelCapabilities,
  resolveModelContext,
  resolveModelPricing,
  resolveModelReasoning,
  valueFor,
} from './modelFacts.ts'
import { checkAlias, suggestProviderAlias } from './providerAlias.ts'
import { engineIdForRecord, findServer, findService, getDefaultBaseUrl, nameService } from './modelServices.ts'
import {
  isKnownProvider,
  listAliases,
  parseProviders,
  type ProviderInput,
  type ProviderRecord,
  settleAccess,
  storedProviders,
} from './providerRecord.ts'
import { refuse } from './refuse.ts'
import { type ChooseSignIn, SubscriptionKeys } from './subscriptionKeys.ts'

const DEFAULT_MAX_SUBAGENTS = 4

/** A model and the provider record that pays for it. */
export interface ModelChoice {
  providerId: string
  modelId: string
  /** The context window in place of the model's own. */
  contextWindow?: number
}

/** What can be changed of a provider without knowing the rest. */
export type ProviderEdit = Partial<Pick<ProviderInput, 'alias' | 'apiKey' | 'baseUrl' | 'name'>>

/** All that the engine needs to talk to a model. */
export interface ModelConnection {
  /** The engine's id of the provider, not the record's. */
  providerId: string
  modelId: string
  baseUrl?: string
  headers?: Record<string, string>
  /** The service behind the provider, as the engine knows it. It decides how requests look. */
  routingProviderId?: string
  /** The id of the provider's record. */
  accountId: string
  apiKey?: string
  /** Has the key of a subscription, which is another one every hour. It is told of one that was refused. */
  apiKeyResolver?: (refusedKey?: string) => Promise<string>
  /** Takes the place of the engine's own knowledge, so window and price always go together. */
  knownModels?: Record<string, ModelInfo>
  /** What the model can do, such as "images". */
  capabilities: readonly string[]
}

/**
 * The configured providers: their records are a setting, their keys lie in the secret store. Every call reads both anew,
 * so a change counts from the next question on.
 */
export class ProviderStore {
  readonly #config: ConfigStore
  readonly #secrets: SecretStore
  readonly #dataDir: string
  readonly subscriptions: SubscriptionKeys

  constructor({ config, secrets, dataDir }: { config: ConfigStore; secrets: SecretStore; dataDir: string }) {
    this.#config = config
    this.#secrets = secrets
    this.#dataDir = dataDir
    this.subscriptions = new SubscriptionKeys({
      dataDir,
      getSignIn: (id) => this.getSignIn(id),
      changeSignIn: (...change) => this.changeSignIn(...change),
    })
  }

  /** All records, in the order in which they were made. */
  listProviders(): ProviderRecord[] {
    return parseProviders(this.#config.get(storedProviders))
  }

  getProviderRecord(id: string): ProviderRecord | undefined {
    return this.listProviders().find((record) => record.id === id)
  }

  requireRecord(id: string): ProviderRecord {
    return findRecord(this.listProviders(), id)
  }

  /** Nothing for a subscription. Throws when there is a key that cannot be read. */
  getProviderApiKey(id: string): string | undefined {
    return this.#isSubscription(id) ? undefined : this.#readSecret(id)
  }

  /** What a request carries now, also to a subscription, which may have refused the key of the last one. */
  async resolveApiKey(id: string, refusedKey?: string): Promise<string | undefined> {
    const record = this.requireRecord(id)
    return record.authMode === 'oauth-native'
      ? this.subscriptions.resolve(record, refusedKey)
      : this.getProviderApiKey(id)
  }

  /** Whether nobody can use a provider, or ask it for its models, before the person has signed in. */
  waitsForSignIn(id: string): boolean {
    return this.#isSubscription(id) && !this.#hasReadableKey(id)
  }

  /** The credentials of a subscription to which the person has signed in. */
  getSignIn(id: string): OAuthCredentials | undefined {
    return this.#isSubscription(id) ? parseOAuthCredentials(this.#readSecret(id)) : undefined
  }

  /**
   * Stores the sign-in to a subscription that `choose` answers, if any. Meanwhile nobody else can change the stored one,
   * which it may read. Answers whether there is another one.
   */
  changeSignIn(id: string, choose: ChooseSignIn): Promise<boolean> {
    return this.#lockSecrets(async () => {
      const next = this.#isSubscription(id) ? choose(() => this.getSignIn(id)) : undefined
      if (next) await this.#secrets.set(apiKeySecretId(id), JSON.stringify(next))
      return next !== undefined
    })
  }

  /** All keys and tokens that can be read, for whoever has to keep them out of a text. */
  listApiKeys(): string[] {
    return this.listProviders().flatMap(({ id }) => {
      try {
        const { access, refresh } = this.getSignIn(id) ?? {}
        return [this.getProviderApiKey(id), access, refresh].filter((secret) => secret !== undefined)
      } catch {
        return []
      }
    })
  }

  /** What interfaces may see. */
  summarize(record: ProviderRecord): ProviderSummary {
    const { id, type, name, authMode, alias, baseUrl, catalogId, defaultMode } = record
    const { monthlyTokenLimitB, inputPricePerMillion, outputPricePerMillion, costCurrency } = record
    const spending = { monthlyTokenLimitB, inputPricePerMillion, outputPricePerMillion, costCurrency }
    const hasApiKey = this.#hasReadableKey(id)
    return { id, type, name, authMode, alias, baseUrl, catalogId, defaultMode, ...spending, hasApiKey }
  }

  /** Makes a provider, or edits the one that the input names. */
  upsertProvider(input: ProviderInput): Promise<ProviderSummary> {
    return this.#save(input.id, () => input)
  }

  /**
   * Changes only what is named. What was entered for one server goes to no other one: an address elsewhere clears the key,
   * unless there is a new one, and the headers.
   */
  editProvider(id: string, changes: ProviderEdit): Promise<ProviderSummary> {
    const describe = (records: readonly ProviderRecord[]) => {
      const { type, name, baseUrl } = findRecord(records, id)
      return { type, name, baseUrl, ...changes }
    }
    return this.#save(id, describe, { bindsAccess: true })
  }

  async #save(
    id: string | undefined,
    describe: (records: readonly ProviderRecord[]) => ProviderInput,
    { bindsAccess = false } = {},
  ): Promise<ProviderSummary> {
    const saved = await this.#lockSecrets(async () => {
      const { record, newKey } = await this.#update(async (records, unknown) => {
        const existing = id === undefined ? undefined : findRecord(records, id)
        const input = describe(records)
        const apiKey = input.apiKey?.trim()
        checkApiKey(apiKey)
        const built = buildRecord(input, existing, [...records, ...unknown])
        const hasMoved = existing !== undefined && findServer(existing) !== findServer(built)
        const isElsewhere = bindsAccess && hasMoved
        const record = isElsewhere ? { ...built, headers: undefined } : built
        const secretId = apiKeySecretId(record.id)
        const newKey = record.authMode === 'api-key' && apiKey ? apiKey : undefined
        // Inside the lock, so that an edit that is refused changes no key.
        const holdsOther = existing && existing.authMode !== record.authMode
        // A sign-in would go out as a key.
        if (apiKey === '' || holdsOther || isElsewhere || (hasMoved && newKey)) await this.#secrets.delete(secretId)
        if (newKey && !hasMoved) await this.#secrets.set(secretId, newKey)
        const next = existing ? records.map((other) => (other === existing ? record : other)) : [...records, record]
        return [next, { record, newKey: hasMoved ? newKey : undefined }]
      })
      // A kill before this leaves no key, where one before the record would leave the new key with the old server.
      if (newKey) await this.#secrets.set(apiKeySecretId(record.id), newKey)
      return record
    })
    return this.summarize(saved)
  }

  /** Sessions that run keep their connection until they end. */
  async deleteProvider(id: string): Promise<void> {
    await this.#lockSecrets(async () => {
      await this.#update((records) => [records.filter((record) => record.id !== id), undefined])
      await this.#secrets.delete(apiKeySecretId(id))
    })
  }

  /** Changes a record while nobody else can. */
  updateRecord(id: string, change: (record: ProviderRecord) => Partial<ProviderRecord>): Promise<ProviderRecord> {
    return this.#update((records) => {
      const existing = findRecord(records, id)
      const record = { ...existing, ...change(existing) }
      return [records.map((other) => (other === existing ? record : other)), record]
    })
  }

  /**
   * Notes how much of a conversation the server of a model lets it read, as far as the server says it. Answers whether that is
   * new.
   */
  async setServedWindow(id: string, modelId: string, tokens: number | undefined): Promise<boolean> {
    if (valueFor(this.getProviderRecord(id)?.servedModelContextWindows, modelId) === tokens) return false
    await this.updateRecord(id, ({ servedModelContextWindows }) => {
      const windows = new Map(Object.entries(servedModelContextWindows ?? {}))
      if (tokens === undefined) windows.delete(modelId)
      else windows.set(modelId, tokens)
      return { servedModelContextWindows: Object.fromEntries(windows) }
    })
    return true
  }

  /** The way to a model, for sessions and single questions alike. Throws when there is no such provider. */
  connect(choice: ModelChoice): ModelConnection {
    const { providerId: id, modelId } = choice
    const record = this.requireRecord(id)
    const { type, authMode, baseUrl, headers } = record
    return {
      providerId: engineIdForRecord(record),
      modelId,
      baseUrl: baseUrl ?? (type === 'openai' ? getDefaultBaseUrl('openai-native') : undefined),
      headers,
      routingProviderId: findService(record),
      accountId: id,
      // Ollama needs no key, but clients refuse an empty one.
      apiKey: this.getProviderApiKey(id) ?? (type === 'ollama' ? 'ollama' : undefined),
      ...(authMode === 'oauth-native' && {
        // The record may have changed since.
        apiKeyResolver: (refusedKey?: string) =>
          this.subscriptions.resolve(this.getProviderRecord(id) ?? record, refusedKey),
      }),
      knownModels: this.describeModel(choice),
      capabilities: [
        ...this.resolveModelCapabilities(id, modelId).capabilities,
        // With a vision helper, every model takes images as descriptions.
        ...(this.visionHelper ? ['images'] : []),
      ],
    }
  }

  /** A model that somebody has chosen in the settings, unless its provider was removed since. */
  findChosen(choice: ModelChoice | null | undefined): ModelChoice | undefined {
    return choice && this.getProviderRecord(choice.providerId) ? choice : undefined
  }

  /** Describes pictures to the models that take none. A damaged setting is told when there is a picture, and stops nothing else. */
  get visionHelper(): ModelChoice | undefined {
    try {
      return this.findChosen(this.#config.get(visionAuxiliaryAgent))
    } catch {
      return undefined
    }
  }

  /** Who serves a provider's models, as the engine calls it: "groq". Unknown for a provider that is no longer there. */
  getServiceId(id: string): string {
    const record = this.getProviderRecord(id)
    return record ? nameService(record) : 'unknown'
  }

  /** What the model pickers offer. */
  listModelOptions({ includeHidden = false } = {}): ModelOption[] {
    return buildModelOptions(this.listProviders(), { includeHidden, at: new Date() })
  }

  /**
   * What the engine has to know of a model besides its own tables, by the model's id: its window, its price and how it can
   * be told to think.
   */
  describeModel(choice: ModelChoice): Record<string, ModelInfo> | undefined {
    const { providerId, modelId } = choice
    const record = this.getProviderRecord(providerId)
    const contextWindow = this.resolveContextWindow(choice)
    const { pricing, pricingWindows } = record ? toCosts(resolveModelPricing(record, modelId)) : {}
    const effortLevels = this.resolveModelReasoning(providerId, modelId)?.effortLevels
    const metadata = effortLevels?.length ? { effortLevels } : undefined
    if (contextWindow === undefined && pricing === undefined && !metadata) return undefined
    return { [modelId]: { id: modelId, name: modelId, contextWindow, pricing, pricingWindows, metadata } }
  }

  /** How many tokens a conversation with the model may have. Nothing when nobody knows. */
  resolveContextWindow({ providerId, modelId, contextWindow }: ModelChoice): number | undefined {
    const record = this.getProviderRecord(providerId)
    const own = record && resolveModelContext(record, modelId).contextWindow
    const chosen = [contextWindow, own, this.#config.get(modelContextWindow)].find(isWindow)
    // Whatever anybody says of the model, its server cuts what is longer.
    const served = valueFor(record?.servedModelContextWindows, modelId)
    return served === undefined ? chosen : Math.min(served, chosen ?? served)
  }

  resolveModelReasoning(providerId: string, modelId: string): ReasoningSupport | undefined {
    const record = this.getProviderRecord(providerId)
    return record && resolveModelReasoning(record, modelId)
  }

  resolveModelCapabilities(providerId: string, modelId: string): ModelCapabilities {
    return resolveModelCapabilities(this.getProviderRecord(providerId), modelId)
  }

  /** How many sub-agents a model may run at once. */
  getModelMaxSubagents(providerId: string, modelId: string): number {
    const limit = valueFor(this.getProviderRecord(providerId)?.modelMaxSubagents, modelId)
    return limit !== undefined && Number.isInteger(limit) && limit >= 0 && limit <= 32 ? limit : DEFAULT_MAX_SUBAGENTS
  }

  /** Every change of the records goes through here, and starts from what they are at that moment. */
  async #update<Result>(
    change: (
      records: readonly ProviderRecord[],
      unknown: readonly unknown[],
    ) => [ProviderRecord[], Result] | Promise<[ProviderRecord[], Result]>,
  ): Promise<Result> {
    const outcome = Promise.withResolvers<Result>()
    await this.#config.change(storedProviders, async (stored) => {
      // Providers of kinds that only a newer version knows are kept as they are.
      const unknown = stored.filter((provider) => !isKnownProvider(provider))
      const [records, result] = await change(parseProviders(stored), unknown)
      outcome.resolve(result)
      return [...records, ...unknown]
    })
    return outcome.promise
  }

  /** Keeps others from signing in or out, so that no sign-in is stored for a provider that has become another one. */
  #lockSecrets<Result>(work: () => Promise<Result>): Promise<Result> {
    return withFileLock(join(this.#dataDir, 'provider-secrets'), work)
  }

  #readSecret(id: string): string | undefined {
    return this.#secrets.get(apiKeySecretId(id)) || undefined
  }

  #isSubscription(id: string): boolean {
    return this.getProviderRecord(id)?.authMode === 'oauth-native'
  }

  #hasReadableKey(id: string): boolean {
    try {
      return (this.getSignIn(id) ?? this.getProviderApiKey(id)) !== undefined
    } catch {
      // The list must open all the same, or nobody could enter the key again.
      return false
    }
  }
}

/** A turn has a cost as soon as the person has said anything of it. What they have left open adds nothing. */
function toCosts({ pricing, pricingWindows }: ModelPrice): ModelPrice {
  const free = { input: 0, output: 0 }
  return {
    pricing: pricing && { ...free, ...pricing },
    pricingWindows: pricingWindows?.map((window) => ({ ...window, pricing: { ...free, ...window.pricing } })),
  }
}

function isWindow(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0
}

function buildRecord(
  input: ProviderInput,
  existing: ProviderRecord | undefined,
  all: readonly unknown[],
): ProviderRecord {
  const { type, name, defaultMode = existing?.defaultMode, catalogId = existing?.catalogId } = input
  const entered = input.baseUrl?.trim() || (existing && catalogId && getDefaultBaseUrl(catalogId)) || undefined
  const { baseUrl, authMode } = settleAccess({ type, baseUrl: entered })
  checkAddress(baseUrl)
  const others = listAliases(all.filter((record) => record !== existing))
  return {
    ...existing,
    id: existing?.id ?? randomUUID(),
    type,
    name,
    authMode,
    alias: input.alias?.trim()
      ? checkAlias(input.alias, others)
      : (existing?.alias ?? suggestProviderAlias(name, others)),
    baseUrl,
    catalogId,
    defaultMode: defaultMode || undefined,
    monthlyTokenLimitB: input.monthlyTokenLimitB ?? existing?.monthlyTokenLimitB,
    inputPricePerMillion: input.inputPricePerMillion ?? existing?.inputPricePerMillion,
    outputPricePerMillion: input.outputPricePerMillion ?? existing?.outputPricePerMillion,
    costCurrency: input.costCurrency ?? existing?.costCurrency,
  }
}

function findRecord(records: readonly ProviderRecord[], id: string): ProviderRecord {
  const record = records.find((other) => other.id === id)
  if (!record) throw new Error(`There is no provider with the id "${id}".`)
  return record
}

function apiKeySecretId(id: string): string {
  return `provider:${id}:apiKey`
}

function parseOAuthCredentials(text: string | undefined): OAuthCredentials | undefined {
  const value = text === undefined ? undefined : parseJson(text)
  if (!isRecord(value)) return undefined
  const { access, refresh, expires } = value
  const isWhole = typeof access === 'string' && typeof refresh === 'string' && typeof expires === 'number'
  return isWhole ? { ...value, access, refresh, expires } : undefined
}

/** Refuses keys that no header can hold: the error for such a header would repeat the key. */
function checkApiKey(apiKey: string | undefined): void {
  if (apiKey && !/^[\x21-\x7e]+$/.test(apiKey)) {
    throw refuse('apiKey-malformed', 'The API key contains a space or a character that no key has. Copy it again.')
  }
}

/** The settings and many messages show the address, so it must not hold a secret. */
export function checkAddress(baseUrl: string | undefined): void {
  const url = baseUrl === undefined ? null : URL.parse(baseUrl)
  if (url?.username || url?.password || baseUrl?.includes('?')) {
    const message = 'The address must not hold a name, a password or a "?". Enter the key in its own field.'
    throw refuse('baseUrl-secret', message)
  }
}

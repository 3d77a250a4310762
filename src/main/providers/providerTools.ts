import { BUILTIN_SPECS } from '@loomdesk/engine-llms'
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import { createTool, isRecord, type ToolDeclaration } from '@loomdesk/engine-shared'
import { type ProviderSummary, ProviderType } from '@loomdesk/ipc/areas/provider'
import { z } from 'zod'
import { type ApprovalGate, confirmStep } from '../approvals/index.ts'
import { describeModelCache } from './modelOptions.ts'
import type { ModelRefresher } from './modelRefresher.ts'
import { findServer, getDefaultBaseUrl, nameService, typeOfService } from './modelServices.ts'
import type { ProviderChanges } from './providerChanges.ts'
import { catalogEntryToUpsert } from './providerCatalog.ts'
import { PROVIDER_PROFILES } from './providerProfiles.ts'
import type { ProviderInput, ProviderRecord } from './providerRecord.ts'
import { checkAddress, type ProviderStore } from './providerStore.ts'
import { resolverProveedor } from './resolverProveedor.ts'

export interface ProviderToolContext {
  providers: ProviderStore
  refresher: ModelRefresher
  changes: ProviderChanges
  approvals: Pick<ApprovalGate, 'approve'>
}

/** Some models write "" for whatever they leave out. */
const optionalText = z
  .string()
  .trim()
  .optional()
  .transform((value) => value || undefined)
const provider = optionalText.describe('Its id, alias or name. Not needed while there is only one.')

const UpsertInput = z.object({
  provider: optionalText.describe('The id, alias or name of the provider to change. Leave it out to add one.'),
  catalogId: optionalText.describe('The service from which a new provider is made, as providers_catalog lists it.'),
  type: ProviderType.or(z.literal(''))
    .optional()
    .transform((value) => value || undefined)
    .describe('For a new provider that is in no catalog. Without it, an OpenAI-compatible server.'),
  name: optionalText.describe('What the user calls it.'),
  alias: optionalText.describe('Up to 8 letters and digits, which stand before the names of its models.'),
  baseUrl: optionalText.describe('Where the service answers, such as "http://localhost:1234/v1".'),
  apiKey: optionalText.describe('Only a key that the user has already given you.'),
})
type UpsertInput = z.output<typeof UpsertInput>

const reading: ToolDeclaration = { owner: 'application', effects: ['read'], targets: () => [], parallel: true }
/** Declares a tool that asks for approval itself, once it knows what would change. */
const changing: ToolDeclaration = {
  owner: 'application',
  effects: ['write'],
  targets: () => [],
  asks: 'itself',
  waitsForPerson: true,
  secretFields: ['apiKey'],
}

const EMPTY = 'There are no providers configured yet.'

/** The tools with which an agent sets up the services of models for its person. None of them ever shows a key. */
export function createProviderTools(context: ProviderToolContext): SessionToolFamily {
  const { providers, refresher, changes, approvals } = context
  const resolve = (...request: [reference: string | undefined, purpose: Parameters<typeof resolverProveedor>[2]]) =>
    resolverProveedor(providers.listProviders(), ...request)
  return {
    identity: 'provider_tools',
    category: 'integration',
    tools: [
      createTool({
        name: 'providers_catalog',
        description:
          'List the services this app knows how to configure (catalog id, family, default endpoint, auth mode) and whether each one can be created right now. Call this BEFORE providers_upsert when adding a provider: the catalog id is what the app maps to a runnable provider, so it beats guessing a type.',
        inputSchema: z.object({ query: optionalText }),
        declaration: reading,
        execute: ({ query }) => describeCatalog(query),
      }),
      createTool({
        name: 'providers_list',
        description:
          'List the providers configured in this app with their exact id, alias, type, endpoint and whether an API key is stored (never the key itself). This is what new sessions and the model picker use. Call it before changing or testing anything.',
        inputSchema: z.object({}),
        declaration: reading,
        execute() {
          const records = providers.listProviders()
          if (records.length > 0) {
            return records.map((record) => describirProveedor(record, providers.summarize(record))).join('\n')
          }
          return `${EMPTY} Add one with providers_upsert (providers_catalog lists what this app can create).`
        },
      }),
      createTool({
        name: 'providers_models',
        description:
          'List the models of one provider (ids exactly as the provider reports them — the ones a session is configured with). Reads the cached list by default; pass refresh:true to fetch it live and store it. Hidden models are marked: they exist but the picker skips them.',
        inputSchema: z.object({ provider, refresh: z.boolean().optional() }),
        declaration: {
          ...reading,
          // It reaches the provider with the stored key, and stores what that answers.
          effects: (input) => (isRecord(input) && input.refresh === true ? ['network', 'write'] : ['read']),
        },
        maxRetries: 0,
        async execute({ provider: reference, refresh }) {
          const { id } = resolve(reference, 'to list its models')
          if (refresh) await refresher.refreshProviderModels(id)
          return describeModels(providers.requireRecord(id))
        },
      }),
      createTool({
        name: 'providers_test',
        description:
          'Test a configured provider end to end: it asks the provider for its model list using the stored credentials, which fails loudly on a wrong key or endpoint. For subscription CLIs it also reports whether the CLI is installed and signed in. Use it right after providers_upsert.',
        inputSchema: z.object({ provider }),
        declaration: reading,
        maxRetries: 0,
        async execute({ provider: reference }) {
          const { id, name, alias } = resolve(reference, 'to test')
          const { models } = await refresher.testConnection(id)
          return `"${name}" (${alias}) answered correctly: ${models} model(s) available.`
        },
      }),
      createTool({
        name: 'providers_upsert',
        description:
          'Add a provider, or change the name, the alias, the endpoint or the API key of one; whatever you leave out stays. The user confirms each call. Never ask for an API key in the chat: the user enters it in Settings → Providers. A stored key belongs to its server, so an endpoint on another one starts without it.',
        inputSchema: UpsertInput,
        declaration: changing,
        maxRetries: 0,
        async execute({ provider: reference, ...input }, call) {
          const confirm = (shown: object) =>
            confirmStep(approvals, call, {
              toolName: 'providers_upsert',
              declaration: changing,
              input: shown,
              refusal: 'The change of the provider was denied.',
            })
          refuseBadAddress(input.baseUrl)
          if (reference === undefined) {
            const made = describeNew(input)
            await confirm({ action: 'add', ...describeForPerson(made), ...(input.apiKey && { key: 'new' }) })
            return describeSaved(await changes.save(made))
          }
          const existing = resolve(reference, 'to change')
          const edit = describeEdit(input, existing)
          const next = { ...existing, ...edit, name: edit.name ?? existing.name }
          const hasMoved = findServer(existing) !== findServer(next)
          const hasAccess = providers.summarize(existing).hasApiKey || existing.headers !== undefined
          const losesKey = hasMoved && hasAccess && input.apiKey === undefined
          const action = hasMoved ? 'move' : input.apiKey ? 'key' : 'change'
          const key = losesKey ? { key: 'removed' } : input.apiKey && { key: 'new' }
          await confirm({ action, ...describeForPerson(next), ...(input.alias && { alias: input.alias }), ...key })
          const saved = await changes.edit(existing.id, edit)
          if (!losesKey) return describeSaved(saved)
          const left = 'The stored key was for the earlier server and was removed.'
          return `${describeSaved(saved)} ${left} If the new one needs a key, the user enters it in Settings → Providers.`
        },
      }),
      createTool({
        name: 'providers_delete',
        description:
          'Remove a provider and its stored credentials. Sessions already running keep working until they end, but new sessions can no longer pick its models. Asks for approval: there is no undo, the key is gone and must be pasted again.',
        inputSchema: z.object({ provider }),
        declaration: changing,
        maxRetries: 0,
        async execute({ provider: reference }, call) {
          const record = resolve(reference, 'to delete')
          await confirmStep(approvals, call, {
            toolName: 'providers_delete',
            declaration: changing,
            input: describeForPerson(record),
            refusal: 'The deletion of the provider was denied.',
          })
          await changes.remove(record.id)
          const { name, id, alias } = record
          return `Removed provider "${name}" (id ${id}, alias ${alias}). Its stored API key was deleted too.`
        },
      }),
    ],
  }
}

/** Refuses an address that cannot work, before the person is asked about it. */
function refuseBadAddress(baseUrl: string | undefined): void {
  checkAddress(baseUrl)
  if (baseUrl === undefined || ['http:', 'https:'].includes(URL.parse(baseUrl)?.protocol ?? '')) return
  throw new Error(`"${baseUrl}" is no address of a server. It begins with "http://" or "https://".`)
}

function describeCatalog(query = ''): string {
  const matches = BUILTIN_SPECS.filter(({ id, name, family }) =>
    [id, name, family].some((text) => text.toLowerCase().includes(query.toLowerCase())),
  )
  if (matches.length === 0) return `Nothing in the catalog matches "${query}".`
  const lines = matches.map((spec) => {
    const type = typeOfService(spec)
    const { id, name, family, defaults, defaultModelId } = spec
    return [
      `- ${id} — "${name}"`,
      `family ${family}`,
      ...(type ? [`auth ${PROVIDER_PROFILES[type].authMode}`] : []),
      defaults?.baseUrl ? `default endpoint ${defaults.baseUrl}` : 'no default endpoint',
      ...(defaultModelId ? [`default model ${defaultModelId}`] : []),
      type ? 'can be created' : 'NOT creatable in this app yet',
    ].join(', ')
  })
  return lines.join('\n')
}

function describirProveedor(record: ProviderRecord, { hasApiKey }: ProviderSummary): string {
  const { id, name, alias, type, baseUrl = '(none)', catalogId, models = [], modelsRefreshedAt } = record
  const key = hasApiKey ? 'set' : 'NOT set'
  const parts = [`- id ${id} — "${name}"`, `alias ${alias}`, `type ${type}`, `endpoint ${baseUrl}`, `api key ${key}`]
  if (catalogId !== undefined) parts.push(`catalog ${catalogId}`)
  const cached = models.length === 0 ? 'no models cached yet' : `${models.length} model(s) cached`
  const refreshed = modelsRefreshedAt ? `, list refreshed ${new Date(modelsRefreshedAt).toISOString()}` : ''
  return `${parts.join(', ')} — ${cached}${refreshed}`
}

function describeModels(record: ProviderRecord): string {
  const { name, alias } = record
  const { models, contexts, hidden } = describeModelCache(record)
  if (models.length === 0) {
    return `"${name}" has no models cached yet. Call providers_models with refresh:true to ask the provider for its list, or providers_test to check the connection first.`
  }
  const lines = models.map((modelId) => {
    const window = contexts[modelId]?.contextWindow
    const context = window === undefined ? '' : `, ${window} ctx`
    return `- ${modelId}${context}${hidden.includes(modelId) ? ', hidden from the picker' : ''}`
  })
  return [`${name} (${alias}): ${models.length} model(s)`, ...lines].join('\n')
}

function describeNew({ catalogId, type, name, alias, baseUrl, apiKey }: Omit<UpsertInput, 'provider'>): ProviderInput {
  const isOwn = type === undefined || type === 'openai-compatible'
  const spec = BUILTIN_SPECS.find((one) => (catalogId ? one.id === catalogId : !isOwn && typeOfService(one) === type))
  if (spec && !typeOfService(spec)) throw new Error(`"${spec.name}" cannot be created in this app yet.`)
  const service = catalogId ?? spec?.id
  if (service !== undefined) return { ...catalogEntryToUpsert({ catalogId: service, name, baseUrl, apiKey }), alias }
  if (baseUrl === undefined) {
    throw new Error('Say which service it is: pass a catalogId of providers_catalog, or the baseUrl of a server.')
  }
  return { type: 'openai-compatible', name: name ?? URL.parse(baseUrl)?.host ?? baseUrl, alias, baseUrl, apiKey }
}

/** Describes an edit by what was given alone, so that the rest stays as it is by then. */
function describeEdit(
  { catalogId, type, ...changes }: Omit<UpsertInput, 'provider'>,
  { name, authMode }: ProviderRecord,
) {
  if (catalogId !== undefined || type !== undefined) {
    throw new Error('A provider stays what it is. Leave `provider` out to add one of another service.')
  }
  if (authMode === 'oauth-native' && (changes.apiKey ?? changes.baseUrl) !== undefined) {
    throw new Error(`"${name}" has no key and no endpoint: the user signs in to it in Settings → Providers.`)
  }
  const given = Object.entries(changes).filter(([, value]) => value !== undefined)
  if (given.length === 0) throw new Error('Say what is to change: the name, the alias, the baseUrl or the apiKey.')
  return Object.fromEntries(given) as typeof changes
}

function describeForPerson(provider: Pick<ProviderRecord, 'baseUrl' | 'catalogId' | 'name' | 'type'>) {
  return { name: provider.name, address: provider.baseUrl ?? getDefaultBaseUrl(nameService(provider)) }
}

function describeSaved({ id, name, alias, type, baseUrl = '(none)', hasApiKey, authMode }: ProviderSummary): string {
  const access =
    authMode === 'oauth-native'
      ? 'The user signs in to it in Settings → Providers'
      : `API key ${hasApiKey ? 'set' : 'NOT set'}`
  return `Saved provider "${name}" (id ${id}, alias ${alias}, type ${type}, endpoint ${baseUrl}). ${access}. Check it with providers_test.`
}

import type { ModelPricing, PricingWindow } from '@loomdesk/engine-shared/browser'
import { z } from 'zod'
import { EFFORT_SCALES, THINKING_MODES } from '../constants/provider.ts'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'
import type { SessionMode } from '../sessionModes.ts'

/** The kinds of provider that can be configured. */
export const ProviderType = z.enum([
  'anthropic',
  'openai',
  'gemini',
  'zai',
  'zai-coding-plan',
  'openai-compatible',
  'ollama',
  'lmstudio',
  'openai-codex-oauth',
])
export type ProviderType = z.infer<typeof ProviderType>

/**
 * How a provider knows its user, which its type decides. With "api-key" the key goes with each request; a local server may
 * need none. With "oauth-native" the person signs in with the account of a subscription.
 */
export const ProviderAuthMode = z.enum(['api-key', 'oauth-native'])
export type ProviderAuthMode = z.infer<typeof ProviderAuthMode>

/** A configured account of a model service. Its key never leaves the main process. */
export interface ProviderSummary {
  id: string
  type: ProviderType
  name: string
  authMode: ProviderAuthMode
  /** The short tag before its models' names. */
  alias: string
  /** Absent for the service's own address. */
  baseUrl?: string
  /** The entry of the catalogue from which it was made. */
  catalogId?: string
  defaultMode?: SessionMode
  /** In billions of tokens, 0 for no limit. */
  monthlyTokenLimitB?: number
  inputPricePerMillion?: number
  outputPricePerMillion?: number
  costCurrency?: string
  /** For a subscription, that somebody has signed in. */
  hasApiKey: boolean
}

/** The account with which a person uses a subscription. */
export interface ProviderAccount {
  /** False also when the service no longer accepts the sign-in. */
  connected: boolean
  email?: string
}

/** What a person enters on the service's page to sign in from another device. */
export interface DeviceSignIn {
  /** Names this attempt. A later one ends it. */
  loginId: string
  userCode: string
  verificationUrl: string
  /** How long to wait between two questions whether the person is done. */
  intervalMs: number
  /** Milliseconds since the epoch. */
  expiresAt: number
}

/** A known service from which a provider can be made. */
export interface ProviderCatalogEntry {
  id: string
  name: string
  description: string
  family: string
  authMode: ProviderAuthMode
  defaultBaseUrl?: string
  defaultModelId?: string
}

export interface ReasoningSupport {
  /** As the provider lists them, lowest first. */
  effortLevels: string[]
  canDisableThinking: boolean
}

/** One model that a session can use. */
export interface ModelOption {
  providerId: string
  providerName: string
  alias: string
  modelId: string
  contextWindow?: number
  /** How much of that its own server lets it read, once that is known. People can give it more there. */
  servedContextWindow?: number
  label: string
  defaultMode?: SessionMode
  hidden?: true
  /** Its server lets no agent use it, since it knows no tools. */
  lacksTools?: true
  /** It does not run on its server, which passes the conversation on to here: "ollama.com". */
  remoteHost?: string
  reasoning?: ReasoningSupport
  /** Its service can answer sooner for more. */
  hasFastMode?: true
  pricing?: ModelPricing
  peak?: true
  /** ISO time at which the price changes. */
  pricingChangesAt?: string
}

export interface ModelContextResolution {
  contextWindow?: number
  source: 'manual' | 'registry' | 'provider' | 'unknown'
  editable: true
  manualContextWindow?: number
  reportedContextWindow?: number
}

/** What is known of a provider's models. The records are by model id. */
export interface ProviderModelCache {
  models: string[]
  /** Milliseconds since the epoch. */
  refreshedAt?: number
  hidden: string[]
  aliases: Record<string, string>
  displayNames: Record<string, string>
  reported: Record<string, ReasoningSupport>
  contexts: Record<string, ModelContextResolution>
  pricing: Record<string, ModelPriceView>
  // What the person has said about them.
  thinking: Record<string, string>
  effortScales: Record<string, string>
  vision: Record<string, 'yes' | 'no'>
  maxSubagents: Record<string, number>
}

/** What a person says about the price of a model. What they leave open stays as it is known. */
export interface ModelPricingDeclaration {
  pricing?: ModelPricing
  windows?: PricingWindow[]
}

export interface ModelPriceView {
  catalog?: ModelPricing
  declared?: ModelPricingDeclaration
  /** What holds now. */
  effective?: ModelPricing
  peak?: true
  /** ISO time at which it changes. */
  changesAt?: string
}

export interface ModelCapabilities {
  known: boolean
  capabilities: string[]
  contextWindow?: number
  effortLevels?: string[]
  canDisableThinking?: boolean
}

/** What an agent can do with a provider, whichever of its models is chosen. */
export interface AdapterCapabilities {
  /** The engine's id of the provider. */
  providerId: string
  /** How the models are reached: by the engine's own agents, or by a program that is an agent itself. */
  adapter: 'native' | 'subscription-cli' | 'oauth-cli' | 'bridge' | 'unknown'
  streaming: boolean
  tools: boolean
  approvals: boolean
  cancellation: boolean
  mcp: boolean
  subagents: boolean
  attachments: boolean
  fastMode: boolean
  fastModeCost: 'higher' | 'unknown'
  fastModeLatency: 'lower' | 'unknown'
  advisor: boolean
}

const ModelChoice = z.object({ providerId: z.string().min(1), modelId: z.string().min(1) })

/** How the model of a new session is chosen. */
export const primaryAgent = setting('models.primaryAgent', {
  schema: z.union(
    [
      ModelChoice.extend({ mode: z.literal('fixed') }),
      z.object({ mode: z.enum(['most_used', 'most_recent']) }),
      // What "most_used" was called.
      z.object({ mode: z.literal('last_used') }).transform(() => ({ mode: 'most_used' as const })),
    ],
    'Invalid models.primaryAgent configuration; choose the main agent again in Profiles.',
  ),
  default: { mode: 'most_used' },
  mustBeValid: true,
})

/** The model last chosen by hand for a session. */
export const lastModel = setting('chat.lastModel', { schema: ModelChoice })

const missingPair = (key: string) =>
  `"${key}" is missing providerId or modelId — choose the auxiliary model again in Settings.`

/** The model that the application asks on its own account. With "session" each session asks its own. */
export const auxiliaryAgent = setting('models.auxiliaryAgent', {
  schema: z
    .union(
      [ModelChoice.extend({ mode: z.literal('fixed') }), z.object({ mode: z.literal('session') })],
      missingPair('models.auxiliaryAgent'),
    )
    .nullable(),
  default: null,
  mustBeValid: true,
})

const AuxiliaryId = z.string(missingPair('models.auxiliary')).min(1, missingPair('models.auxiliary'))

/** What `models.auxiliaryAgent` was before it had modes. Read only while that is unset. */
export const olderAuxiliaryAgent = setting('models.auxiliary', {
  schema: z
    .object(
      { providerId: AuxiliaryId, modelId: AuxiliaryId },
      '"models.auxiliary" is not a { providerId, modelId } object — choose the auxiliary model again in Settings.',
    )
    .nullable(),
  default: null,
  mustBeValid: true,
})

/** Describes images to models that take none. */
export const visionAuxiliaryAgent = setting('models.visionAuxiliaryAgent', {
  schema: ModelChoice.nullable(),
  default: null,
  mustBeValid: true,
})

/** In tokens, for models whose provider declares none. */
export const modelContextWindow = setting('models.contextWindow', { schema: z.number().positive() })

/** Where the public catalogue of models stands, if not where it usually does. */
export const modelCatalogUrl = setting('models.catalogUrl', { schema: z.url({ protocol: /^https?$/ }) })

const price = z.number().nonnegative().optional()
const ModelPrices = z.strictObject({ input: price, output: price, cacheRead: price, cacheWrite: price })
const timeOfDay = z.string().regex(/^(?:[01]\d|2[0-3]):[0-5]\d$/)
const PricingDeclaration = z.strictObject({
  pricing: ModelPrices.optional(),
  windows: z
    .array(
      z.strictObject({
        days: z.array(z.int().min(0).max(6)).optional(),
        startUtc: timeOfDay,
        endUtc: timeOfDay,
        pricing: ModelPrices,
      }),
    )
    .optional(),
})

const tokens = z.number().positive()

/** How much of a model's window the sizes offer that people can choose for a session, by model id. */
export const contextTiers = setting('models.contextTiers', {
  schema: z.record(z.string(), z.object({ low: tokens, medium: tokens, high: tokens })),
  default: {},
  travels: 'value',
})

const ProviderInput = z.strictObject({ id: z.string().min(1) })
const ModelInput = ProviderInput.extend({ modelId: z.string().min(1) })

export const ProviderUpsertInput = z.strictObject({
  /** Edits that provider. Without it a new one is made. */
  id: z.string().min(1).optional(),
  type: ProviderType,
  name: z.string().trim().min(1),
  /** Follows from the type, whatever is said here. */
  authMode: ProviderAuthMode.optional(),
  /** Up to 8 letters and digits that no other provider has. Without it the stored one stays, or one is made. */
  alias: z.string().optional(),
  /** An edit without it goes back to the address of the service. */
  baseUrl: z.string().optional(),
  /** Empty text clears the stored key or ends the sign-in, and without it both stay. */
  apiKey: z.string().optional(),
  /** Empty text removes it. */
  defaultMode: z.enum(['plan', 'ask', 'auto', 'yolo', '']).optional(),
  monthlyTokenLimitB: z.number().min(0).optional(),
  inputPricePerMillion: z.number().min(0).optional(),
  outputPricePerMillion: z.number().min(0).optional(),
  costCurrency: z.string().optional(),
})
export type ProviderUpsertInput = z.infer<typeof ProviderUpsertInput>

/** Makes a provider from an entry of the catalogue, which decides its type. Whatever else it is given is ignored. */
export const ProviderCatalogPick = z.object({
  catalogId: z.string().min(1),
  id: z.string().min(1).optional(),
  name: z.string().optional(),
  baseUrl: z.string().optional(),
  apiKey: z.string().optional(),
})
export type ProviderCatalogPick = z.infer<typeof ProviderCatalogPick>

/**
 * What can be wrong with what a person entered about a provider. Each begins with the field that it is about, and the
 * interface has a text for it under "providerRefusal".
 */
export type ProviderRefusal =
  | 'baseUrl-missing'
  | 'baseUrl-no-models'
  | 'baseUrl-secret'
  | 'baseUrl-stopped'
  | 'baseUrl-unreachable'
  | 'apiKey-malformed'
  | 'apiKey-refused'
  | 'apiKey-wanted'
  | 'alias-malformed'
  | 'alias-taken'

/** Why a sign-in came to nothing, or what is wrong with the stored one. The interface has a text for each under "signInProblem". */
export type SignInProblem =
  | 'declined'
  | 'ended'
  | 'missing'
  | 'no-browser'
  | 'ports-taken'
  | 'replaced'
  | 'timed-out'
  | 'unreachable'
  | 'unreadable'
  | 'unusable-answer'

const reading = { permission: LOCAL, remote: 'providers:read' } as const
const changing = { permission: LOCAL, remote: 'providers:write' } as const
/** A sign-in opens the browser of this computer, and whoever sees its code could take the account. */
const signingIn = { permission: LOCAL, remote: 'local-only' } as const

export const providerChannels = {
  'provider:list': channel(reading, z.undefined()).answers<ProviderSummary[]>(),
  'provider:catalog': channel(reading, z.undefined()).answers<ProviderCatalogEntry[]>(),
  /**
   * Answers at once. The models follow with "provider-models-updated". Only the window can do it, because the stored key is
   * sent to whatever address a provider has.
   */
  'provider:upsert': channel(
    { permission: LOCAL, remote: 'local-only' },
    z.union([ProviderUpsertInput, ProviderCatalogPick]),
  ).answers<ProviderSummary>(),
  'provider:delete': channel(changing, ProviderInput).answers<void>(),
  /** Asks the provider for its models, stores none of them, and fails with what is wrong with address or key. */
  'provider:test': channel(changing, ProviderInput).answers<{
    ok: true
    models: number
    /** Where it answers. That may have been corrected: people leave out the "/v1" at the end. */
    baseUrl?: string
  }>(),
  'provider:refreshModels': channel(changing, ProviderInput).answers<{ models: string[]; refreshedAt: number }>(),
  'provider:oauthStatus': channel(signingIn, ProviderInput).answers<ProviderAccount>(),
  /** Opens the browser, and answers when the person has signed in there. A later attempt ends this one. */
  'provider:oauthLogin': channel(signingIn, ProviderInput).answers<ProviderAccount>(),
  'provider:deviceAuthStart': channel(signingIn, ProviderInput).answers<DeviceSignIn>(),
  /** Asks whether the person has entered the code. */
  'provider:deviceAuthPoll': channel(
    signingIn,
    ProviderInput.extend({ loginId: z.string() }),
  ).answers<ProviderAccount>(),
  /** Ends the attempt that it names, or any of the provider, in the browser too. */
  'provider:deviceAuthCancel': channel(
    signingIn,
    ProviderInput.extend({ loginId: z.string().optional() }),
  ).answers<void>(),
  'provider:capabilities': channel(
    reading,
    z.strictObject({ providerId: z.string().min(1) }),
  ).answers<AdapterCapabilities>(),
  'provider:cachedModels': channel(reading, ProviderInput).answers<ProviderModelCache>(),
  'provider:modelOptions': channel(reading, z.undefined()).answers<ModelOption[]>(),
  /** Hidden models included. */
  'provider:allModelOptions': channel(reading, z.undefined()).answers<ModelOption[]>(),
  'provider:setHiddenModels': channel(
    changing,
    ProviderInput.extend({ hidden: z.array(z.string()) }),
  ).answers<ProviderModelCache>(),
  /** Empty text gives the model its own name back. */
  'provider:setModelAlias': channel(changing, ModelInput.extend({ alias: z.string() })).answers<ProviderModelCache>(),
  'provider:setModelContext': channel(
    changing,
    ModelInput.extend({ contextWindow: z.number().nullable() }),
  ).answers<ProviderModelCache>(),
  /** Without a scale, the present one stays. */
  'provider:setModelThinking': channel(
    changing,
    ModelInput.extend({ mode: z.enum(THINKING_MODES), effortScale: z.enum(EFFORT_SCALES).optional() }),
  ).answers<ProviderModelCache>(),
  /** The whole declaration. Null and an empty one leave the price to the catalogue. */
  'provider:setModelPricing': channel(
    changing,
    ModelInput.extend({ declaration: PricingDeclaration.nullable() }),
  ).answers<ProviderModelCache>(),
  'provider:setModelVision': channel(
    changing,
    ModelInput.extend({ mode: z.enum(['auto', 'yes', 'no']) }),
  ).answers<ProviderModelCache>(),
  /** Null goes back to the usual number. */
  'provider:setModelMaxSubagents': channel(
    changing,
    ModelInput.extend({ maxSubagents: z.int().min(0).max(32).nullable() }),
  ).answers<ProviderModelCache>(),
} satisfies ChannelArea<'provider'>

export const modelChannels = {
  'model:capabilities': channel(
    reading,
    z.strictObject({ modelId: z.string().min(1), providerId: z.string().optional() }),
  ).answers<ModelCapabilities>(),
} satisfies ChannelArea<'model'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof providerChannels & typeof modelChannels> {}
  interface EventPayloads {
    'provider-models-updated':
      | { ok: true; providerId: string; models: string[] }
      | { ok: false; providerId: string; error: string }
  }
  interface Settings extends SettingValues<
    | typeof primaryAgent
    | typeof lastModel
    | typeof auxiliaryAgent
    | typeof olderAuxiliaryAgent
    | typeof visionAuxiliaryAgent
    | typeof modelContextWindow
    | typeof contextTiers
    | typeof modelCatalogUrl
  > {}
}

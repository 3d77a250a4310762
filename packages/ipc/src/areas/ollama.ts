import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'

/** Where models are served. All of it comes from the server. */
export interface OllamaStatus {
  providerId: string
  /** Where the server is managed. */
  baseUrl: string
  version: string
  /** How many models are installed, and how many of them are in memory. */
  modelCount: number
  loadedCount: number
}

export interface OllamaModelDetails {
  family?: string
  /** As "8.0B". */
  parameterSize?: string
  /** As "Q4_K_M". */
  quantizationLevel?: string
}

export interface OllamaModel {
  name: string
  /** On the disk. 0 when the server does not say it. */
  sizeBytes: number
  details: OllamaModelDetails
  /** As the server writes it: an ISO time with its zone. */
  modifiedAt?: string
  /** How many tokens the model could hold. What its server gives it is in `loaded`. */
  contextLength?: number
  /** As "completion", "tools", "vision", "thinking". The server refuses agents of a model without "tools". */
  capabilities?: string[]
  /** It runs there, as "ollama.com", and gets the whole conversation. It is never loaded. */
  remoteHost?: string
  /** Present while the model is in memory. */
  loaded?: {
    vramBytes: number
    /** Until when it stays there without being used. */
    expiresAt?: string
    /** How many tokens the server lets it read. Older servers do not say it. */
    contextLength?: number
  }
}

export interface OllamaModelDetail {
  name: string
  capabilities: string[]
  details: OllamaModelDetails
  contextLength?: number
}

interface Transfer<Phase> {
  providerId: string
  model: string
  phase: Phase
  completedBytes: number
  totalBytes: number
  /** A whole number from 0 to 100. */
  percent: number
  /** Only in the phase "error". */
  error?: string
}

/** How far a download is. The last three phases end it. */
export interface PullProgress extends Transfer<
  'manifest' | 'downloading' | 'verifying' | 'writing' | 'done' | 'error' | 'cancelled'
> {
  /** Its server does not answer yet. The download goes on as soon as it does. */
  isWaiting?: true
}

/** How far a file on its way to a server is. With "skipped" the server had it already. The last three phases end it. */
export type UploadProgress = Transfer<'hashing' | 'uploading' | 'skipped' | 'creating' | 'done' | 'error' | 'cancelled'>

/** A registry from which servers can download. */
export interface ModelSource {
  id: string
  name: string
  /** Empty for Ollama's own library. */
  host: string
  /** "none" looks up one name at a time. */
  search: 'none' | 'huggingface'
  /** It comes with the application, and can only be hidden. */
  builtin: boolean
  hidden: boolean
}

/** A model that can be downloaded. */
export interface OllamaCatalogEntry {
  /** As it is given to "ollama:pull". */
  name: string
  source: 'curated' | 'saved' | 'huggingface'
  description?: string
  /** As "~4 GB". */
  sizeLabel?: string
  downloads?: number
}

export interface ModelExistence {
  /** As the source would download it. */
  fullName: string
  registryHost: string
  exists: boolean
  /** Unknown where the registry does not say it. */
  sizeBytes?: number
}

/** A message waits for its model, which its server brings into memory. */
export interface ModelLoading {
  model: string
  providerName: string
  /** Milliseconds since the epoch. */
  startedAt: number
}

/** Where Ollama's own library is published, for whoever has a mirror of it. */
export const registryHost = setting('ollama.registryHost', {
  schema: z.string().min(1),
  default: 'registry.ollama.ai',
})

/** Where the hub of models is searched. */
export const hubUrl = setting('ollama.hubUrl', {
  schema: z.url({ protocol: /^https?$/ }),
  default: 'https://huggingface.co/api/models',
})

const ServerInput = z.strictObject({ providerId: z.string().min(1) })
const ModelInput = ServerInput.extend({ model: z.string().trim().min(1) })
const SourceInput = z.strictObject({ id: z.string().min(1) })

const reading = { permission: LOCAL, remote: 'providers:read' } as const
const changing = { permission: LOCAL, remote: 'providers:write' } as const

export const ollamaChannels = {
  'ollama:status': channel(reading, ServerInput).answers<OllamaStatus>(),
  'ollama:list': channel(reading, ServerInput).answers<OllamaModel[]>(),
  'ollama:show': channel(reading, ModelInput).answers<OllamaModelDetail>(),
  /** Answers when the model is in memory, which may take minutes. */
  'ollama:load': channel(changing, ModelInput).answers<void>(),
  'ollama:unload': channel(changing, ModelInput).answers<void>(),
  'ollama:remove': channel(changing, ModelInput).answers<void>(),

  /** Answers once the download has begun. What becomes of it is told by "ollama-pull". */
  'ollama:pull': channel(changing, ModelInput).answers<void>(),
  /** Ends a download. What has arrived stays on the server, for the next attempt. */
  'ollama:cancelPull': channel(changing, ModelInput).answers<void>(),
  /** Lists the downloads of all servers. */
  'ollama:pulls': channel(reading, z.undefined()).answers<PullProgress[]>(),

  /** Fails when the registry cannot be asked, which says nothing about the name. */
  'ollama:exists': channel(
    reading,
    z.strictObject({ sourceId: z.string().min(1), model: z.string().trim().min(1) }),
  ).answers<ModelExistence>(),
  /** The most downloaded first. */
  'ollama:search': channel(reading, z.strictObject({ query: z.string() })).answers<OllamaCatalogEntry[]>(),
  /**
   * Lists the quantizations, such as "Q4_K_M", of a repository like "unsloth/Qwen3-8B-GGUF", with or without the host in
   * front.
   */
  'ollama:quantizations': channel(reading, z.strictObject({ repo: z.string().trim().min(1) })).answers<string[]>(),

  /** Hidden ones as well. Each change answers all of them, too. */
  'ollama:sources': channel(reading, z.undefined()).answers<ModelSource[]>(),
  'ollama:saveSource': channel(
    changing,
    z.strictObject({
      /** Absent for a new one. */
      id: z.string().min(1).optional(),
      name: z.string().trim().min(1),
      host: z.string(),
      search: z.enum(['none', 'huggingface']),
    }),
  ).answers<ModelSource[]>(),
  'ollama:hideSource': channel(changing, SourceInput.extend({ hidden: z.boolean() })).answers<ModelSource[]>(),
  'ollama:deleteSource': channel(changing, SourceInput).answers<ModelSource[]>(),

  /** The models that the person keeps at hand, in their order. Each change answers all of them, too. */
  'ollama:catalog': channel(reading, z.undefined()).answers<OllamaCatalogEntry[]>(),
  'ollama:catalogAdd': channel(
    changing,
    z.strictObject({ name: z.string(), description: z.string().optional(), sizeLabel: z.string().optional() }),
  ).answers<OllamaCatalogEntry[]>(),
  'ollama:catalogRemove': channel(changing, z.strictObject({ name: z.string() })).answers<OllamaCatalogEntry[]>(),
  'ollama:catalogReorder': channel(changing, z.strictObject({ names: z.array(z.string()) })).answers<
    OllamaCatalogEntry[]
  >(),

  /**
   * Makes a model of a GGUF file of this computer, any of which it takes. Answers once that has begun, or with the name of the
   * installed model whose place it would take. Then nothing has begun, and the person is asked before `replace` is set.
   */
  'ollama:upload': channel(
    { permission: LOCAL, remote: 'local-only' },
    ModelInput.extend({ filePath: z.string().min(1), replace: z.boolean().optional() }),
  ).answers<{ wouldReplace?: string }>(),
  'ollama:cancelUpload': channel(changing, ModelInput).answers<void>(),
  /** Lists the uploads to all servers. */
  'ollama:uploads': channel(reading, z.undefined()).answers<UploadProgress[]>(),

  /** What a message of the session waits for, if it does. "session:stop" ends it, and the message is not sent. */
  'ollama:loading': channel(
    { permission: LOCAL, remote: ofSession('read') },
    SessionInput,
  ).answers<ModelLoading | null>(),
} satisfies ChannelArea<'ollama'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof ollamaChannels> {}
  interface EventPayloads {
    /** Comes four times a second at most, and always at the end. */
    'ollama-pull': PullProgress
    'ollama-upload': UploadProgress
    /** Other models than before are installed or in memory. */
    'ollama-models-changed': { providerId: string }
  }
  interface Settings extends SettingValues<typeof registryHost | typeof hubUrl> {}
  interface SessionEventPayloads {
    /** A message waits for its model, or no longer does. */
    'ollama-loading': { loading: ModelLoading | null }
  }
}

import { z } from 'zod'
import { MEMORY_ENTRY_KINDS, MEMORY_RECALL_TIMEOUT_RANGE } from '../constants/memory.ts'
import { channel, LOCAL, SessionInput, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'

export type MemoryEntryKind = (typeof MEMORY_ENTRY_KINDS)[number]

/** A note about a project, which its agents get with the person's messages. */
export interface ProjectMemoryEntry {
  id: string
  kind: MemoryEntryKind
  text: string
  /** Milliseconds since the epoch. */
  createdAt: number
  updatedAt: number
}

/** The files in which agents keep what they learn about a project. */
export interface MemoryListing {
  /** False while agents remember nothing there. */
  enabled: boolean
  directory?: string
  /** The newest first. */
  entries: {
    /** Relative to the directory. */
    fileName: string
    description?: string
    type?: string
    ageDays: number
  }[]
  /** The file with which every session begins: the list of the others, and whatever else agents write into it. */
  indexFileName?: string
  /** The list of them has become so long that sessions begin with a part of it. */
  indexTruncated: boolean
  /** The person has chosen it, and it may be one that several machines share. */
  customDirectory: boolean
  /** The names of files that are too long to be recalled. */
  oversized: string[]
}

/** Whether agents remember what they learn about a project. */
export const memoryEnabled = setting('memory.enabled', { schema: z.boolean(), default: true, travels: 'value' })

/** An absolute folder that holds the memory of all projects. Empty for one folder a project. */
export const memoryDirectory = setting('memory.directory', { schema: z.string(), default: '' })

const MemoryRuntimeSettings = z.object({
  /** Looks with each message for memories that have to do with it. */
  automaticRecall: z.boolean(),
  /** Of one message. */
  maxMemories: z.number().int().min(1).max(20),
  latencyBudgetMs: z.number().int().min(MEMORY_RECALL_TIMEOUT_RANGE.min).max(MEMORY_RECALL_TIMEOUT_RANGE.max),
  /** Keeps the memories of live sessions loaded. */
  preloadRam: z.boolean(),
  /** Null stands for the auxiliary model, else the session's own. */
  model: z.object({ providerId: z.string().min(1), modelId: z.string().min(1) }).nullable(),
})
export type MemoryRuntimeSettings = z.infer<typeof MemoryRuntimeSettings>

export const DEFAULT_MEMORY_RUNTIME_SETTINGS: MemoryRuntimeSettings = {
  automaticRecall: false,
  maxMemories: 5,
  latencyBudgetMs: 5000,
  preloadRam: false,
  model: null,
}

/** Whether agents remember who in a team has said what. Without a choice they do where the repository has such a memory. */
export const teamMemoryEnabled = setting('memory.teamEnabled', { schema: z.boolean() })

export const memoryRuntime = setting('memory.runtime', {
  schema: MemoryRuntimeSettings,
  default: DEFAULT_MEMORY_RUNTIME_SETTINGS,
})

/** What an agent would like to remember. It waits for the person's yes. */
export interface MemoryProposalSummary {
  id: string
  /** "team" goes into the repository, for everybody who works with it. */
  scope: 'individual' | 'team'
  /** In one sentence. Absent for a team's. */
  description?: string
  /** Whose word it is, in a team. */
  subject?: string
  /** Empty where it looked like a secret, and was not kept. */
  text: string
  createdAt: number
}

/** What somebody of the team holds or has promised. */
export interface TeamVoice {
  /** Null for the agent's own reading. */
  subject: string | null
  role?: string
  /** As 2027-01-31. */
  date: string
  kind: string
  body: string
}

export interface TeamMemoryOverview {
  directory: string
  people: string[]
  topics: string[]
  active: number
  superseded: number
  /** Where people of the team hold different things. */
  conflicts: TeamVoice[][]
}

/** What a session has had of its project's memory. */
export interface MemoryRuntimeStatus {
  loaded: boolean
  files: number
  bytes: number
  /** How long the last recall took. Null before the first. */
  lastRecallMs: number | null
  injected: number
}

/** A project that has no session here to stand for it. */
const ProjectPlace = z.strictObject({ projectId: z.string().min(1), projectPath: z.string().min(1) })
/** A session stands for its project. */
export type MemoryPlace = z.infer<typeof SessionInput> | z.infer<typeof ProjectPlace>

function inPlace<Shape extends z.ZodRawShape>(shape: Shape) {
  return z.union([SessionInput.extend(shape), ProjectPlace.extend(shape)])
}

const MemoryText = z.object({ description: z.string().trim().optional(), text: z.string() })
/** The sentence by which agents find a memory, where it has one, and what it says. */
export type MemoryText = z.infer<typeof MemoryText>

const fileName = z.string().min(1)
const id = z.string().min(1)
const EntryInput = SessionInput.extend({ id })
const EntryContent = { kind: z.enum(MEMORY_ENTRY_KINDS), text: z.string().trim().min(1) }

/** What agents know of a person and their projects never leaves the machine. */
const inWindow = { permission: LOCAL, remote: 'local-only' } as const

export const memoryChannels = {
  'memory:list': channel(inWindow, inPlace({})).answers<MemoryListing>(),
  'memory:read': channel(inWindow, inPlace({ fileName })).answers<MemoryText>(),
  /**
   * Also keeps the line of the index that agents find the file by. `seen` is what `memory:read` has answered: a file that an
   * agent has changed since is left as it is.
   */
  'memory:write': channel(
    inWindow,
    inPlace({ fileName, ...MemoryText.shape, seen: MemoryText.optional() }),
  ).answers<void>(),
  /** `load` loads the memories first, where the settings want them loaded. */
  'memory:status': channel(inWindow, SessionInput.extend({ load: z.boolean() })).answers<MemoryRuntimeStatus>(),
  'memory:delete': channel(inWindow, inPlace({ fileName })).answers<{ ok: boolean }>(),
  'memory:proposals': channel(inWindow, SessionInput).answers<MemoryProposalSummary[]>(),
  /** Takes it as the person has changed it. */
  'memory:acceptProposal': channel(
    inWindow,
    EntryInput.extend({
      description: z.string().trim().optional(),
      subject: z.string().trim().optional(),
      text: z.string().trim().min(1),
      /** Also where it looks like a secret. */
      confirmSensitive: z.boolean().optional(),
    }),
  ).answers<void>(),
  'memory:rejectProposal': channel(inWindow, EntryInput).answers<void>(),
} satisfies ChannelArea<'memory'>

export const teamMemoryChannels = {
  /** Null while agents have no memory of the team. */
  'teamMemory:overview': channel(inWindow, SessionInput).answers<TeamMemoryOverview | null>(),
  'teamMemory:topic': channel(inWindow, SessionInput.extend({ topic: z.string().min(1) })).answers<{
    topic: string
    content: string
  }>(),
  'teamMemory:person': channel(inWindow, SessionInput.extend({ subject: z.string().min(1) })).answers<string>(),
} satisfies ChannelArea<'teamMemory'>

export const projectMemoryChannels = {
  'projectMemory:list': channel(inWindow, inPlace({})).answers<ProjectMemoryEntry[]>(),
  'projectMemory:create': channel(
    inWindow,
    inPlace({ ...EntryContent, /** The message that says it. */ sourceMessageId: z.string().optional() }),
  ).answers<ProjectMemoryEntry>(),
  'projectMemory:update': channel(inWindow, inPlace({ id, ...EntryContent })).answers<void>(),
  'projectMemory:delete': channel(inWindow, inPlace({ id })).answers<void>(),
  'projectMemory:clear': channel(inWindow, inPlace({})).answers<void>(),
} satisfies ChannelArea<'projectMemory'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<
    typeof memoryChannels & typeof projectMemoryChannels & typeof teamMemoryChannels
  > {}
  interface SessionEventPayloads {
    /** An agent would like to remember something, or the person has decided about it. */
    'memory-proposals-changed': Record<string, never>
    /** A message went to the model without what the memory knows of it. */
    'memory-not-recalled': { reason: 'too-slow' | 'failed' }
  }
  interface Settings extends SettingValues<
    typeof memoryEnabled | typeof memoryDirectory | typeof memoryRuntime | typeof teamMemoryEnabled
  > {}
}

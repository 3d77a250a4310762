import type {
  AttachmentReference,
  CoreSessionEvent,
  PendingPrompt,
  ProviderMessage,
  TurnFailure,
} from '@loomdesk/engine-shared/browser'
import { z } from 'zod'
import { MAX_TITLE_LENGTH } from '../constants/title.ts'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'
import { DEFAULT_SESSION_MODE, SESSION_MODES, type SessionMode } from '../sessionModes.ts'
import type { ApprovalRequest } from './approval.ts'
import { SentAttachment } from './attachment.ts'
import type { SessionNotice } from './backgroundJob.ts'
import type { ModelOption } from './provider.ts'
import type { AgentQuestion } from './question.ts'

export type SessionState = 'idle' | 'running' | 'waiting_approval' | 'completed' | 'error' | 'interrupted'

/** A turn that was cut short and can be taken up again. */
export interface SessionRecovery {
  status: 'paused' | 'resuming' | 'completed'
  attemptId: string
  reason: string
  /** What the failure said. */
  message?: string
  providerId?: string
  modelId?: string
  /** Milliseconds since the epoch, as all times here. */
  pausedAt: number
  resumedAt?: number
}

/** How hard the model thinks. Without fields the model decides. */
export const EffortSelection = z.strictObject({
  thinking: z.boolean().optional(),
  reasoningEffort: z.string().min(1).optional(),
})
export type EffortSelection = z.infer<typeof EffortSelection>

/** The mode of new sessions, unless their provider has one. A mistyped one must not let agents do more than was meant. */
export const defaultMode = setting('defaultMode', {
  schema: z.enum(SESSION_MODES, `The setting "defaultMode" must be one of ${SESSION_MODES.join(', ')}.`),
  default: DEFAULT_SESSION_MODE,
  mustBeValid: true,
})

/** The effort last chosen with each provider. */
export const effortPreference = setting('session.effortPreference', {
  schema: z.record(z.string(), EffortSelection),
  default: {},
})

/** What decides how the next turns of a session run. */
export interface SessionTurnSettings extends EffortSelection {
  mode: SessionMode
  /** The id of a provider record. */
  providerId?: string
  modelId?: string
  /** US dollars. A turn is refused once `spentUsd` has reached it. */
  spendLimitUsd?: number
  spentUsd: number
  /** In tokens. Absent for the model's own. */
  contextWindow?: number
  /** The service answers sooner, and takes more of the person's plan for it. */
  fastMode: boolean
  /** Several agents do the tasks of its plan. While something runs, it may be that they have yet to begin, or to finish. */
  ultraMode: boolean
  /** These agents are chosen by their speed instead of their price. */
  raridAzevu: boolean
}

/** What a session is for. Here only chats are made; the others come from data that another version has written. */
export type SessionRole = 'chat' | 'plan' | 'project_home' | 'flowboard'

/** What has started a session that no person started. An "event" comes from outside of the application. */
export type SessionOrigin = 'agent' | 'automation' | 'event'

/** What parts of the application note on the sessions that they start. Each area adds its own. */
export interface SessionMarks {}

/** A chat session as the interfaces know it. */
export interface SessionSummary extends SessionTurnSettings {
  id: string
  kind: 'session'
  title: string
  role: SessionRole
  /** The folder that the session was opened on. */
  projectPath: string
  /** The account service's project that it belongs to, and the plan of that project that it works on. */
  projectId?: string
  planId?: string
  /** "local" for this machine. */
  environmentId: string
  /** Where its agent works. */
  workspaceRoot: string
  /** The copy of the project that is this session's own, with the folder in which it works. */
  worktreePath?: string
  /** What its copy has checked out, and where that is to be merged. */
  branch?: string
  baseBranch?: string
  state: SessionState
  /** True exactly while the state is "waiting_approval". */
  pendingApproval: boolean
  /** A turn has ended that nobody has looked at yet. */
  pendingReview?: boolean
  /** Agents work for it in the background, also between its turns. */
  agentsAtWork?: boolean
  archived: boolean
  /** Absent for a session that a person started. It stays for good, and passes on to the sessions that this one starts. */
  origin?: SessionOrigin
  /** The session whose agent has made this one. */
  parentSessionId?: string
  marks?: SessionMarks
  /** The session of which it was given an account, until the person detaches it. */
  handoff?: { fromSessionId: string; fromTitle: string }
  /** A task of its plan that an agent has failed is tried again by a stronger one. */
  planEscalation: boolean
  recovery?: SessionRecovery
  /** Rises with each change of the session's life. */
  lifecycleRevision: number
  updatedAt: number
}

/** Whether something in a session's folder is not committed. It is unavailable where no repository can be read. */
export type WorkspaceState = 'clean' | 'dirty' | 'unavailable'

export interface SessionListEntry extends SessionSummary {
  /** Absent while nobody knows, and for a session on another machine. */
  workspaceState?: WorkspaceState
}

/** Whether a turn came to its end, or a person ended it, either by itself or with the whole application ("closed"). */
export type TurnEnd = 'done' | 'failed' | 'stopped' | 'closed'

/** What a finished turn took. */
export interface TurnStamp {
  /** Absent in logs of earlier versions. */
  end?: TurnEnd
  /** Why it has failed. */
  failure?: TurnFailure
  startedAt: number
  endedAt: number
  durationMs: number
  /** How much of it the turn has waited for the person. */
  waitedMs?: number
  tokensIn: number
  tokensOut: number
  cacheReadTokens?: number
  cacheWriteTokens?: number
  /** Absent where a plan pays, or nobody knows the price. */
  costUsd?: number
  /** The service behind the provider, as "groq", or "unknown". */
  provider: string
  model: string
  /** The provider record that was charged. */
  account?: string
  /** How long the transcript was at the end of the turn, which places the stamp in it. */
  messageCount: number
}

/** What somebody's account was used for. */
export type TokenUse = Pick<
  TurnStamp,
  'provider' | 'model' | 'account' | 'tokensIn' | 'tokensOut' | 'cacheReadTokens' | 'cacheWriteTokens' | 'costUsd'
>

/** A message that waits behind the running turn. */
export type QueuedPrompt = Pick<PendingPrompt, 'id' | 'prompt'> & { delivery?: 'steer' }

/** The older part of a conversation was summed up for its agent. People still see all of it. */
export const CompactionBoundary = z.object({
  id: z.string().min(1),
  /** How it was made. */
  strategy: z.string(),
  /** What has caused it: "auto" when the conversation came near the window of its model. */
  mode: z.string(),
  messagesBefore: z.number(),
  messagesAfter: z.number(),
  messagesRemoved: z.number(),
  tokensBefore: z.number(),
  tokensAfter: z.number(),
  tokensSaved: z.number(),
  durationMs: z.number(),
  createdAt: z.number(),
})
export type CompactionBoundary = z.infer<typeof CompactionBoundary>

export interface CompactionFailure {
  reason: string
  consecutiveFailures: number
  /** It is not tried again before the next message. */
  givingUp: boolean
}

/** All that an interface needs to show a session that it has not followed. */
export interface SessionSnapshot {
  session: SessionSummary
  /** The folder that its agent works in is no longer there. */
  isFolderGone: boolean
  /** Files with earlier parts of the conversation, which were damaged. It has begun anew since. */
  damagedPaths?: string[]
  messages: ProviderMessage[]
  turns: TurnStamp[]
  /** What has ended outside of any turn, oldest first. */
  notices: SessionNotice[]
  compactions: CompactionBoundary[]
  active: {
    state: SessionState
    status: 'archived' | 'interrupted' | 'waiting_approval' | 'queued' | 'running' | 'idle'
    recovery?: SessionRecovery
    pendingApproval: boolean
    /** How many messages wait. */
    queued: number
    queue: QueuedPrompt[]
    archived: boolean
    /** The conversation is being summed up. */
    compacting: boolean
    approvals: ApprovalRequest[]
    questions: AgentQuestion[]
    /** Absent between turns. */
    turn?: LiveTurn & {
      /** The messages from this place on are told by the turn's blocks. */
      answerStart: number
    }
    /** The number of the last event that all this holds. */
    eventNumber: number
  }
}

/** The turn that runs, as far as it has come. */
export interface LiveTurn {
  startedAt: number
  /** How long it has waited for the person since then. */
  waitedMs?: number
  tokensIn: number
  tokensOut: number
  /** All that the agent has written and done in it, in order. */
  blocks: LiveBlock[]
}

export type LiveBlock =
  | { kind: 'text'; id: string; text: string; /** It is still being written. */ open: boolean }
  | { kind: 'reasoning'; id: string; text: string; open: boolean; startedAt: number; durationMs?: number }
  | LiveToolBlock
  /** What the person said in the middle of the turn. */
  | { kind: 'user'; id: string; text: string; images?: string[]; attachments?: readonly AttachmentReference[] }
  | LiveCompactionBlock

/** The conversation was summed up here for its agent. */
export interface LiveCompactionBlock extends Pick<CompactionBoundary, 'id' | 'tokensAfter' | 'tokensBefore'> {
  kind: 'compaction'
}

export interface LiveToolBlock {
  kind: 'tool'
  /** The tool call's. */
  id: string
  toolName: string
  input: unknown
  state: 'running' | 'ok' | 'error'
  output?: unknown
  error?: string
}

const EMPTY_SEARCH = 'Transcript search requires a non-empty query.'
const SEARCH_LIMIT = 'Transcript search limit must be between 1 and 100.'

export const SessionSearchInput = SessionInput.extend({
  query: z.string().trim().min(1, EMPTY_SEARCH),
  /** When there are more, these are the newest. */
  limit: z.int(SEARCH_LIMIT).min(1, SEARCH_LIMIT).max(100, SEARCH_LIMIT).default(100),
})

/** A message that holds what was searched for. */
export interface SessionSearchHit {
  /** In the turn that runs, the id of a block of it. */
  messageId: string
  role: 'user' | 'assistant'
  /** What stands around the first match. */
  preview: string
  /** Its place in the conversation. */
  messageIndex: number
}

export const SessionListInput = z.strictObject({ includeArchived: z.boolean().optional() }).optional()

/** It is written with each change of any session. Those of earlier versions may be longer. */
export const SessionTitle = z.string().trim().min(1).max(MAX_TITLE_LENGTH)

export const SessionCreateInput = z.strictObject({
  projectPath: z.string().min(1),
  kind: z.literal('session').default('session'),
  environmentId: z.string().min(1),
  mode: z.enum(SESSION_MODES).optional(),
  providerId: z.string().min(1).optional(),
  modelId: z.string().min(1).optional(),
  title: SessionTitle.optional(),
  spendLimitUsd: z.number().positive().optional(),
  contextWindow: z.int().positive().optional(),
  ultraMode: z.boolean().optional(),
  /** The project that it is to belong to. */
  projectId: z.string().min(1).optional(),
  /** Chosen by programs, so that a creation that they repeat after a lost answer makes no second session. */
  sessionId: z.string().min(1).optional(),
  /** Projects have no conversation of their own any more: "project_home" makes a chat. */
  role: z
    .enum(['chat', 'plan', 'project_home', 'flowboard'])
    .refine((role): boolean => role !== 'flowboard', 'A Flowboard session can only be created together with its board.')
    .optional(),
  /** The session whose conversation it goes on with. */
  transitionFromSessionId: z.string().min(1).optional(),
  /** Lets the session work in a copy of the project, on a branch of its own. */
  createWorktree: z.boolean().optional(),
  worktreeBranch: z.string().min(1).optional(),
  /** Where that branch begins. Without it, at what the project has checked out. */
  baseBranch: z.string().min(1).optional(),
})

export const SessionSendInput = z.strictObject({
  sessionId: z.string().min(1),
  text: z.string(),
  /** Data URLs. */
  images: z.array(z.string()).optional(),
  attachments: z.array(SentAttachment).optional(),
  /** Chosen by the interface. A message that is sent again with it is delivered once. */
  clientMessageId: z.string().min(1).max(200).optional(),
  /** Counts while a turn runs. */
  delivery: z.enum(['steer', 'queue']).optional(),
})

const QueueInput = SessionInput.extend({
  promptId: z.string().min(1),
  /** What the person saw. A message that was changed elsewhere meanwhile is left alone. */
  expectedPrompt: z.string().optional(),
})

const reading = { permission: LOCAL, remote: ofSession('read') }
const sending = { permission: LOCAL, remote: ofSession('send') }
const changing = { permission: LOCAL, remote: ofSession('write') }

export const sessionChannels = {
  'session:list': channel({ permission: LOCAL, remote: 'sessions:list' }, SessionListInput).answers<
    SessionListEntry[]
  >(),
  'session:create': channel(
    { permission: 'project:launch', remote: '*' },
    SessionCreateInput,
  ).answers<SessionSummary>(),
  /** Answers null for an unknown session. */
  'session:get': channel(reading, SessionInput).answers<SessionSummary | null>(),
  'session:snapshot': channel(reading, SessionInput).answers<SessionSnapshot>(),
  'session:readMessages': channel(reading, SessionInput).answers<ProviderMessage[]>(),
  /** In the order of the conversation. */
  'session:search': channel(reading, SessionSearchInput).answers<SessionSearchHit[]>(),
  'session:readTurns': channel(reading, SessionInput).answers<TurnStamp[]>(),
  /** The model of a new session for which nobody chose one. */
  'session:defaultModel': channel(
    { permission: LOCAL, remote: 'providers:read' },
    z.undefined(),
  ).answers<ModelOption | null>(),
  /** Answers once the message is accepted. What becomes of it is told by events. */
  'session:send': channel(sending, SessionSendInput).answers<void>(),
  /** Asks the model again after a failed turn. Without images, all of them leave the conversation. */
  'session:retry': channel(sending, SessionInput.extend({ withoutImages: z.boolean().optional() })).answers<void>(),
  'session:stop': channel({ permission: LOCAL, remote: ofSession('stop') }, SessionInput).answers<void>(),
  'session:delete': channel(
    { permission: 'project:archive', remote: ofSession('write') },
    SessionInput.extend({ removeWorktree: z.boolean().optional() }),
  ).answers<{
    /** What could not be cleaned up yet. It is tried again at the next start. */
    failures: { resource: string; error: string }[]
  }>(),
  'session:rename': channel(changing, SessionInput.extend({ title: SessionTitle })).answers<void>(),
  /** Only a chat and the session of a plan can take each other's role. */
  'session:setRole': channel(
    changing,
    SessionInput.extend({ role: z.enum(['chat', 'plan', 'project_home', 'flowboard']) }),
  ).answers<void>(),
  'session:archive': channel(changing, SessionInput.extend({ archived: z.boolean() })).answers<void>(),
  /** The person has seen how the last turn ended. */
  'session:markReviewed': channel(reading, SessionInput).answers<void>(),
  'session:setMode': channel(changing, SessionInput.extend({ mode: z.enum(SESSION_MODES) })).answers<void>(),
  'session:setModel': channel(
    changing,
    SessionInput.extend({ providerId: z.string().min(1), modelId: z.string().min(1) }),
  ).answers<void>(),
  'session:setEffort': channel(changing, SessionInput.extend(EffortSelection.shape)).answers<void>(),
  /** Refused for a provider that offers no such mode. */
  'session:setFastMode': channel(changing, SessionInput.extend({ enabled: z.boolean() })).answers<void>(),
  /** In tokens. Without a number, the model's own window holds again. */
  'session:setContextWindow': channel(
    changing,
    SessionInput.extend({ contextWindow: z.number().optional() }),
  ).answers<void>(),
  /** Sums up the older part of the conversation for its agent. Refused while a turn runs. */
  'session:compact': channel(changing, SessionInput).answers<{
    /** False when there was nothing to sum up, or when it failed, of which an event tells. */
    compacted: boolean
    /** Of those that the agent has in its context. */
    messagesBefore: number
    messagesAfter: number
  }>(),
  /**
   * Removes the oldest messages for good, for people as well. Without a number, as many as it takes until the model can read
   * the rest.
   */
  'session:pruneHistory': channel(
    changing,
    SessionInput.extend({ targetTokens: z.number().positive().optional() }),
  ).answers<{ messagesRemoved: number; remainingMessages: number }>(),
  /** Without an amount there is no limit. */
  'session:setSpendLimit': channel(
    changing,
    SessionInput.extend({ spendLimitUsd: z.number().optional() }),
  ).answers<void>(),
  'session:queueUpdate': channel(sending, QueueInput.extend({ prompt: z.string().min(1) })).answers<QueuedPrompt[]>(),
  'session:queueDelete': channel(sending, QueueInput).answers<{
    queue: QueuedPrompt[]
    /** Null when the message was no longer waiting. */
    removed: (Pick<PendingPrompt, 'attachments' | 'images' | 'prompt'> & { id: string }) | null
  }>(),
  /** Gives a waiting message to the agent at its next step. */
  'session:queueSteer': channel(sending, QueueInput).answers<QueuedPrompt[]>(),
  /** Gives what waits in a session at rest its turns, one after the other. */
  'session:queueSend': channel(sending, SessionInput).answers<void>(),
  'session:queueReorder': channel(
    sending,
    SessionInput.extend({ expectedOrder: z.array(z.string()), order: z.array(z.string()) }),
  ).answers<QueuedPrompt[]>(),
} satisfies ChannelArea<'session'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof sessionChannels> {}
  interface SessionEventPayloads {
    /** What the engine reports of the session, unchanged. */
    'session-event': CoreSessionEvent
    /**
     * What has changed, or with `updatedAt` all of the session: then a missing field has no value. A turn has ended when
     * `previous` is "running" and `state` is a state of rest.
     */
    'session-state': SessionStateChange
    'workspace-state': { workspaceState: WorkspaceState }
    /** A turn has ended and its stamp is written. */
    'session-turn': TurnStamp
    /** Messages were removed, the oldest or the newest. This is the last one that is left. */
    'session-message': { message?: ProviderMessage }
    'compaction-boundary': CompactionBoundary
    'compaction-failed': CompactionFailure
    /** A command-line agent has used a tool of its own. */
    'provider-tool': { sessionId: string; toolName: string; detail?: string }
  }
  interface Settings extends SettingValues<typeof defaultMode | typeof effortPreference> {}
}

export interface SessionStateChange extends Partial<Omit<SessionSummary, 'id' | 'state'>> {
  previous?: SessionState
  /** "closed" is the last that is heard of a deleted session. */
  state: SessionState | 'closed'
  pendingApproval: boolean
  title: string
}

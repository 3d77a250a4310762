import type { AgentConfig, AgentResult, SessionExtension } from '@loomdesk/engine-agents'
import type { ProviderSettingsManager } from '@loomdesk/engine-llms'
import type {
  AccumulatedUsage,
  AgentTool,
  AttachmentRef,
  EngineLogger,
  HookRunSummary,
  LabelValues,
  PromptDelivery,
  ProviderMessage,
  RequestToolApproval,
  TelemetryService,
  ToolApprovalRequest,
  ToolContextMetadata,
  ToolPolicies,
} from '@loomdesk/engine-shared'
import type { PathScope } from '../access/index.ts'
import type { AgentModelSource, ConfiguredAgentConfig } from '../agents/index.ts'
import type { CronService } from '../automations/index.ts'
import type { KeptState, RewindJournal } from '../checkpoints/index.ts'
import type { ExecutorOptions } from '../executors/defaultExecutors.ts'
import type { CompactionSettings } from '../extensions/context/index.ts'
import type { FeatureFlagsService } from '../feature-flags/index.ts'
import type { BroughtHook, HookOptions, HookTargets } from '../hooks/index.ts'
import type { UserInstructions } from '../instructions/index.ts'
import type { McpSecretStore, McpServerPolicy } from '../mcp/index.ts'
import type { SessionArtifacts, SessionMetadata, SessionService } from '../sessions/index.ts'
import type { LateToolFamily, SessionToolFamily, ToolSource } from '../tool-index/index.ts'
import type { ToolExecutors, ToolRoutingRule } from '../tools/index.ts'

export type TarvoCoreOptions = SharedOptions &
  (
    | {
        /** Holds the engine's databases, and the folder `sessions` with one folder for each session. */
        dataDir: string
      }
    | {
        /** Keeps the sessions in another way. Whoever opened it closes it. */
        sessionService: SessionService
        /** For checkpoints, hooks and MCP servers, which need it. */
        dataDir?: string
      }
  )

interface SharedOptions {
  /** For every session, unless it brings its own. */
  capabilities?: RuntimeCapabilities
  /** For every session, unless it has a policy for the same tool. */
  toolPolicies?: ToolPolicies
  logger?: EngineLogger
  telemetry?: TelemetryService
  /** Names the program in telemetry, and to those who serve feature flags. */
  clientName?: string
  /** Under which telemetry records this installation. Made from an identifier of the machine when absent. */
  distinctId?: string
  /** Serves no flags when absent. */
  featureFlags?: FeatureFlagsService
  /** The person's own `.tarvo` folder, with rules, skills and hooks. In their home when absent. */
  homeDir?: string
  /** The automations of the program, which need the engine themselves. Asked at each use. */
  getAutomationService?: () => CronService
  /** Whether a hook that a project brings may run with this very content. Without it, none does. */
  isHookConfirmed?: (hook: BroughtHook) => boolean
  /** Hooks of the program itself, also behind an address. They count for sessions that get hooks. */
  hookTargets?: HookTargets
  hookOptions?: HookOptions
  /** Told how the hooks of each event have ended. */
  onHookRun?: (run: HookRunSummary) => void
  /** Keeps what signing in at MCP servers has brought. Without it, it is forgotten when the engine ends. */
  mcpOAuthSecretStore?: McpSecretStore
  /** What the person has stored for each provider. Sessions use it for what they leave open, and people stay signed in. */
  providerSettingsManager?: ProviderSettingsManager
  /** Asked at each start for what belongs to that session alone. */
  prepare?: (input: StartInput) => Promise<SessionBootstrap | undefined>
}

/** What a program has made ready for one session. */
export interface SessionBootstrap {
  extensions?: readonly SessionExtension[]
  /** Called once the session has ended, or could not start. */
  dispose?: () => Promise<void> | void
}

/** What only the host can do for its agents. */
export interface RuntimeCapabilities {
  /** Laid over the engine's own, such as `askQuestion`, without which an agent cannot ask. */
  toolExecutors?: ToolExecutors
  /** Without it, every tool call that needs approval is refused. */
  requestToolApproval?: RequestToolApproval
  /** Whether such a call would run without a person being asked. */
  isToolCallAllowed?: (call: Pick<ToolApprovalRequest, 'facts' | 'input' | 'sessionId' | 'toolName'>) => boolean
}

/** What a session's agent works with: the agent's own settings, apart from those that the host takes care of. */
export interface SessionConfig extends Omit<AgentConfig, HostSetting>, AgentModelSource {
  /** Where the agent works. */
  cwd: string
  /** The folder that its files must lie in, and that mentions of files refer to. `cwd` when absent. */
  workspaceRoot?: string
  /** "plan" and "yolo" have a meaning of their own. Everything else is "act". */
  mode?: string
  /** The mode that each message names, where it may change while the agent works or must not decide about its tools. */
  readMode?: () => string
  /** False leaves the built-in tools out. */
  enableTools?: boolean
  /** False keeps the agent from handing parts of its work to others. */
  enableSpawnAgent?: boolean
  /** Agents that people have described. Each is a tool that the agent finds. */
  configuredAgentProfiles?: readonly ConfiguredAgentConfig[]
  /** Keeps the files of the workspace as each turn finds them, where it lies in a git repository. */
  checkpoint?: { enabled: boolean }
  /** Which built-in tools some models get in place of others. The engine's own rules when absent, none for an empty list. */
  toolRoutingRules?: readonly ToolRoutingRule[]
  /** The time limit of a command, a search and the reading of a file. */
  toolTimeoutMs?: number
  /** Offered beside the built-in tools, whose names they must not have. */
  toolFamilies?: readonly SessionToolFamily[]
  /** Leaves out tools that the agent must not have, whoever brings them. */
  limitTools?: (tools: readonly AgentTool[]) => readonly AgentTool[]
  /**
   * The names of tools that neither the agent gets nor those that it starts. Tools of `listLateTools` are not meant: they come
   * and go with their owner.
   */
  removedTools?: readonly string[]
  /** Asked each time the agent looks for a tool. */
  listLateTools?: () => readonly LateToolFamily[]
  /** What the agent has loaded so far, in that order. Names are those of built-in tools. */
  loadedTools?: readonly (AgentTool | string)[]
  /** Told before the agent gets tools that it has loaded. When this fails, it does not get them. */
  onToolsLoaded?: (tools: readonly LoadedTool[]) => void
  /** What the agent reads in place of a person's message, such as the text of a command. People go on seeing what they typed. */
  expandPrompt?: (typedText: string) => string
  /** What tools are to know of a turn that begins with this message, such as the run to which its evidence belongs. */
  describeTurn?: (typedText: string) => ToolContextMetadata | undefined
  /** Asked when a turn begins, and for what a person writes in the middle of one. */
  readNotes?: (isFromPerson: boolean) => Promise<TurnNotes | undefined>
  /**
   * Asked after the agent's last word. A promise keeps the turn open: the agent goes on with what it brings, if anything.
   * It has to settle at once when the signal is aborted, since a person has written something or stopped the turn.
   */
  keepTurnOpen?: (signal: AbortSignal) => Promise<ApplicationPrompt | undefined> | undefined
  /** Asked before a waiting message gets its turn. False lets it wait, for a session that is about to start anew. */
  takesNextPrompt?: () => boolean
  /** Without it, a conversation grows until its model refuses it. */
  compaction?: CompactionSettings
  /** Laid over those of the host. */
  toolExecutors?: ToolExecutors
  /** For the engine's own executors. The time limit of `bash` goes before `toolTimeoutMs`. */
  executorOptions?: ExecutorOptions
}

/** What is left to be remembered of a tool that an agent has loaded. */
export interface LoadedTool {
  name: string
  source: ToolSource
  /** Whose it is. */
  identity: string
}

type HostSetting =
  | 'abortSignal'
  | 'consumePendingUserMessage'
  | 'findWaitingTool'
  | 'onMessagesChanged'
  | 'parentAgentId'
  | 'prepareTurn'
  | 'requestToolApproval'
  | 'tools'
  | 'userFileContentLoader'

/** What a turn begins with, or what reaches the agent in one. */
export interface TurnInput {
  /** Not empty, unless the application itself starts the turn. */
  prompt: string
  /** The label of an `ApplicationPrompt`, which comes after all that people have written. */
  label?: string
  labelValues?: LabelValues
  /** Asks the model again after a failed turn, before anything that waits. There is no prompt then. */
  isRetry?: boolean
  /** Of this message; the session's when absent. */
  mode?: string
  /** Data URLs or bare base64. */
  userImages?: readonly string[]
  /** The agent is told of them and reads them when it needs them. The pictures among them are in `userImages` as well. */
  attachments?: readonly AttachmentRef[]
  /** Absolute, or relative to the session's `cwd`. */
  userFiles?: readonly string[]
  /** The identifier that the user interface chose for the message. The stored message carries it. */
  clientMessageId?: string
  /** Ends this turn alone, or takes the message out of the queue. */
  signal?: AbortSignal
  /** Told once how the turn went. One that never began was aborted, and says so. */
  onEnd?: (end: TurnEnd) => void
}

export interface TurnEnd extends Pick<TurnResult, 'error' | 'finishReason' | 'text' | 'usage'> {
  /** The agent has never got the prompt. */
  neverBegan?: true
}

/** A prompt of the application itself, which begins a turn or continues one. */
export interface ApplicationPrompt {
  /** May be empty when the notes of the turn say all. */
  prompt: string
  /** The key of the text by which the conversation shows it. */
  label: string
  /** What stands in the places of that text. With them, it is a heading above the prompt. */
  labelValues?: LabelValues
}

/** What the agent reads before the text of a turn. Of the functions, the first that is called counts. */
export interface TurnNotes {
  text: string
  /** The message that has brought the notes is stored. */
  confirm(): void
  /** The agent never got the notes. */
  giveBack(): void
}

export interface StartInput extends Partial<Pick<TurnInput, 'prompt' | 'userImages' | 'userFiles'>> {
  config: SessionConfig
  localRuntime?: LocalRuntimeOptions
  capabilities?: RuntimeCapabilities
  /** The conversation so far. Without one, a session that was stored before goes on where its agent was. */
  initialMessages?: readonly ProviderMessage[]
  /** The session stays live between its turns. Otherwise it ends with the first. */
  interactive?: boolean
  /** Who starts the session. */
  source?: string
  /** Its `clientMessageId` is that of the prompt. */
  sessionMetadata?: SessionMetadata
  /** "local" when absent. */
  environmentId?: string
}

/** What the session gets of all that lies on this machine. */
export interface LocalRuntimeOptions {
  /** What counts of the files that the person and their project have for agents. Nothing when absent. */
  configExtensions?: readonly ConfigExtension[]
  extensions?: readonly SessionExtension[]
  /** What extensions learn of the program and its person, beside what the engine knows. */
  extensionContext?: SessionConfig['extensionContext']
  /** In place of the engine's own, for example for another home folder. */
  userInstructionService?: UserInstructions
  /** Which of the person's MCP servers count. */
  mcpServerPolicy?: McpServerPolicy
}

type ConfigExtension = 'hooks' | 'mcp' | 'rules' | 'skills'

export interface CheckpointInput {
  sessionId: string
  /** How many turns of the session had ended then. */
  checkpointRunCount: number
  /** Another folder of the same repository, such as a worktree. The session's own when absent. */
  cwd?: string
}

export interface RestoreInput extends CheckpointInput {
  /** What is to go back. The files alone when absent. */
  restore?: {
    messages?: boolean
    workspace?: boolean
    /** Of the files these alone, relative to the folder. */
    paths?: readonly string[]
  }
  /** The session starts again with this, once its conversation was shortened. With another session's id, that one takes over. */
  start?: StartInput
}

export interface RewindInput extends Pick<CheckpointInput, 'checkpointRunCount' | 'sessionId'>, Partial<KeptState> {
  /** Follows the undo in place of the session's own journal, by which one that was cut short is found again. */
  journal?: RewindJournal
}

/** How a turn went. A failed or stopped turn has a result too. */
export type TurnResult = AgentResult

export interface CompactionResult {
  compacted: boolean
  /** Of those that the agent has in its context. */
  messagesBefore: number
  messagesAfter: number
  /** What the summary has cost. */
  usage: AccumulatedUsage
}

export interface SubAgentInput {
  /** Of `makeSubSessionId`. */
  sessionId: string
  parent: ParentAgent
  /** What differs from its parent's configuration. */
  config?: Partial<SessionConfig>
  /** Takes away some of what is open to its parent, where that has a scope. */
  narrowScope?: (scope: PathScope) => PathScope
}

/** The agent that has started another one, and the live session in which it works. */
export interface ParentAgent {
  sessionId: string
  agentId: string
}

export interface StartResult extends Partial<SessionArtifacts> {
  sessionId: string
  /** Of the first turn, when there was a prompt. A session without one is stored with its first turn. */
  result?: TurnResult
}

export interface StopOptions {
  /** Keeps the turns that the application has queued for the next start. Otherwise they are dropped. */
  willRestart?: boolean
}

export interface SendInput extends TurnInput {
  sessionId: string
  /**
   * "queue" runs after the running turn, or at once when there is none. "steer" reaches the running agent at its next
   * step, and becomes the next turn when there is no such step. Without it, the prompt runs now or is refused.
   */
  delivery?: PromptDelivery
}

import type {
  AccumulatedUsage,
  AgentMessage,
  AgentModel,
  AgentModelOptions,
  AgentModelRequest,
  BegunToolCall,
  AgentTool,
  EngineLogger,
  FinishReason,
  MessageModelInfo,
  ReasoningMetadata,
  RequestToolApproval,
  TelemetryService,
  ToolCallPart,
  ToolContextMetadata,
  ToolDescription,
  ToolPolicies,
  ToolResultPart,
  UsageReport,
} from '@loomdesk/engine-shared'
import type { ModelSelection } from '../model/gatewayConnection.ts'

/** A configuration that holds its model, or names one of a provider and how to reach it. */
export type AgentRuntimeOptions = Omit<AgentRuntimeConfig, 'model'> & ModelSelection

/** What one agent works with: its model, its tools, its limits, and who is asked on the way. */
export interface AgentRuntimeConfig {
  sessionId?: string
  /** A new one when absent. */
  agentId?: string
  conversationId?: string
  /** The agent that delegated to this one. */
  parentAgentId?: string
  agentRole?: string

  systemPrompt?: string
  model: AgentModel
  /** Recorded on every answer. */
  messageModelInfo?: MessageModelInfo
  /** Goes with every model request. */
  modelOptions?: AgentModelOptions
  /** The conversation so far, the user's new message included. */
  initialMessages?: readonly AgentMessage[]

  /** Of two tools with one name, the later one counts. */
  tools?: readonly AgentTool[]
  /** Finds a tool that is not among them, but that the model can load. */
  findWaitingTool?: (toolName: string) => AgentTool | undefined
  toolPolicies?: ToolPolicies
  /** Without it, every call that needs approval is refused. */
  requestToolApproval?: RequestToolApproval
  /**
   * Whether the calls of one answer run one after the other (when absent) or at the same time. Neighbours that merely look
   * at the workspace always run together.
   */
  toolExecution?: ToolExecutionMode
  /** Facts of the session that every tool can read. */
  toolContextMetadata?: ToolContextMetadata

  /** Without it, a run has as many iterations as the work takes. */
  maxIterations?: number
  completionPolicy?: CompletionPolicy

  hooks?: AgentRuntimeHooks
  plugins?: readonly AgentRuntimePlugin[]
  /** Called before each model request, for example to compact a conversation that has become too long. */
  prepareTurn?: PrepareTurn
  /**
   * Hands over what the user typed while the agent works, if anything. It is part of the conversation from then on. After
   * the agent's last word it may take its time: the run goes on with the answer, or ends without one.
   */
  consumePendingUserMessage?: (isLastWord: boolean) => Promise<string | AgentMessage | undefined>

  logger?: EngineLogger
  telemetry?: TelemetryService
}

export type ToolExecutionMode = 'sequential' | 'parallel'

export interface CompletionPolicy {
  /** The run ends only when a tool with `lifecycle.completesRun` has succeeded. An agent that forgets it is reminded. */
  requireCompletionTool?: boolean
}

export type AgentRunStatus = 'idle' | 'running' | AgentRunEndStatus
export type AgentRunEndStatus = 'completed' | 'failed' | 'aborted' | 'max_iterations'

/**
 * The agent at one moment. Nothing in it changes later, and neighbouring snapshots share what is the same in both, the
 * messages too. So copy before you change anything.
 */
export interface AgentRuntimeSnapshot {
  readonly agentId: string
  readonly agentRole?: string
  readonly parentAgentId?: string
  /** For a sub-agent, the id of its own session. */
  readonly sessionId?: string
  readonly conversationId?: string
  /** The current or last run; absent before the first. */
  readonly runId?: string
  readonly status: AgentRunStatus
  /** Iterations begun in this run. */
  readonly iteration: number
  readonly messages: readonly AgentMessage[]
  /** The calls of the latest answer that have no result yet. */
  readonly pendingToolCalls: readonly ToolCallPart[]
  /** Of this run. */
  readonly usage: Readonly<AccumulatedUsage>
  /** What failed the last run. */
  readonly lastError?: Error
}

/** How a run ended. A failed or aborted run has a result too: it never rejects. */
export interface AgentRunResult {
  agentId: string
  agentRole?: string
  runId: string
  status: AgentRunEndStatus
  iterations: number
  /** The agent's answer: its last text, or what the tool returned that completed the run. */
  outputText: string
  /** The whole conversation, a copy. */
  messages: AgentMessage[]
  usage: AccumulatedUsage
  /** Why the run failed or was aborted. */
  error?: Error
}

// Events

/**
 * What an agent does, as it happens. Listeners are called without waiting, `onEvent` hooks are waited for. An error that
 * one of them throws fails the run, so catch your own.
 */
export type AgentRuntimeEvent =
  | RunStartedEvent
  | IterationStartedEvent
  | AssistantTextDeltaEvent
  | AssistantReasoningDeltaEvent
  | UsageUpdatedEvent
  | AssistantMessageEvent
  | MessageAddedEvent
  | ProviderToolUsedEvent
  | ToolCallBegunEvent
  | ToolStartedEvent
  | ToolFinishedEvent
  | IterationFinishedEvent
  | StatusNoticeEvent
  | RunFailedEvent
  | RunFinishedEvent

export type AgentRuntimeListener = (event: AgentRuntimeEvent) => void

interface EventOf<Type extends string> {
  type: Type
  snapshot: AgentRuntimeSnapshot
}

export type RunStartedEvent = EventOf<'run-started'>

/** An iteration is one model request and the tool calls of its answer. */
export interface IterationStartedEvent extends EventOf<'iteration-started'> {
  iteration: number
}

export interface AssistantTextDeltaEvent extends EventOf<'assistant-text-delta'> {
  iteration: number
  /** The new piece. */
  text: string
  /** All text of this answer so far. */
  accumulatedText: string
}

export interface AssistantReasoningDeltaEvent extends EventOf<'assistant-reasoning-delta'> {
  iteration: number
  /** The new piece. It is empty when only a signature came. */
  text: string
  accumulatedText: string
  metadata?: ReasoningMetadata
}

export interface UsageUpdatedEvent extends EventOf<'usage-updated'> {
  iteration: number
  /** The run's total, this report included. */
  usage: Readonly<AccumulatedUsage>
  report: UsageReport
  /** It does not say how long the conversation is: the request only prepared it, or the report is an estimate. */
  isAside?: true
}

/** An answer is part of the conversation now, whole or cut short. */
export interface AssistantMessageEvent extends EventOf<'assistant-message'> {
  iteration: number
  message: AgentMessage
  finishReason: FinishReason
}

/** Every message that joins the conversation is announced once, tool results too. Those join in the order of the calls. */
export interface MessageAddedEvent extends EventOf<'message-added'> {
  message: AgentMessage
}

/** The provider ran a tool on its own side. The conversation holds neither call nor result. */
export interface ProviderToolUsedEvent extends EventOf<'provider-tool'> {
  iteration: number
  toolName: string
  input?: unknown
}

/** The model writes a call. It says so again when it has named the file. */
export interface ToolCallBegunEvent extends EventOf<'tool-call-begun'>, BegunToolCall {}

export interface ToolStartedEvent extends EventOf<'tool-started'> {
  toolCall: ToolCallPart
}

/** Comes as soon as the call has ended, also for one that was turned down or stopped. */
export interface ToolFinishedEvent extends EventOf<'tool-finished'> {
  toolCall: ToolCallPart
  /** Holds the result. */
  message: AgentMessage
  /** The call was not run, because a person did not want it. */
  refusedByPerson?: boolean
}

export interface IterationFinishedEvent extends EventOf<'iteration-finished'> {
  iteration: number
  toolCallCount: number
}

/** Progress of the preparation of a turn, such as a compaction. */
export interface StatusNoticeEvent extends EventOf<'status-notice'> {
  message: string
  metadata?: Record<string, unknown>
}

/** Comes before "run-finished". */
export interface RunFailedEvent extends EventOf<'run-failed'> {
  error: Error
}

/** The last event of every run. */
export interface RunFinishedEvent extends EventOf<'run-finished'> {
  result: AgentRunResult
}

// Hooks

/**
 * Functions that take part in a run. The run waits for each of them, but once it is stopped, for a second at most.
 * Several of one kind are called in the order in which they were registered, and an error that one throws fails the run.
 */
export interface AgentRuntimeHooks {
  beforeRun?: (context: RunHookContext) => Promise<unknown>
  afterRun?: (context: AfterRunContext) => Promise<unknown>
  beforeModel?: (context: BeforeModelContext) => Promise<BeforeModelControl | void>
  afterModel?: (context: RunHookContext) => Promise<unknown>
  beforeTool?: (context: BeforeToolContext) => Promise<BeforeToolControl | void>
  /** Not called for a call that was turned down. */
  afterTool?: (context: AfterToolContext) => Promise<unknown>
  /** Called when all calls of an answer have ended. What it answers, the model reads behind their results. */
  afterTools?: (context: RunHookContext) => Promise<string | undefined>
  onEvent?: (event: AgentRuntimeEvent) => Promise<unknown>
}

export interface RunHookContext {
  snapshot: AgentRuntimeSnapshot
}

export interface AfterRunContext extends RunHookContext {
  result: AgentRunResult
}

export interface BeforeModelContext extends RunHookContext {
  /** The request about to be sent, as earlier hooks left it. Its messages belong to the conversation, as the snapshot's do. */
  request: AgentModelRequest
}

/** Changes one model request. The conversation itself stays as it is. */
export interface BeforeModelControl {
  /** Ends the run, as completed, without this request. */
  stop?: boolean
  /** Sent in place of the request's messages. */
  messages?: readonly AgentMessage[]
  /** Merged into the request's options. */
  options?: AgentModelOptions
  /** Tells the model something, with this request and all later ones of the run. */
  context?: string
}

export interface BeforeToolContext extends RunHookContext {
  toolCall: ToolCallPart
  /** What the tool would receive. */
  input: unknown
  /** The tool merely looks at things. */
  isReadOnly: boolean
  /** It waits for work that goes on elsewhere, so the same call again is no loop. */
  waitsForWork: boolean
  /** Aborted when the run is stopped. */
  signal?: AbortSignal
}

/** Changes one tool call. */
export interface BeforeToolControl {
  /** The tool is not run, and nobody is asked about it. The model reads `context` as the reason. */
  cancel?: boolean
  /** The call is run only if a person approves it, whatever the rules say. They read `context` as the reason. */
  review?: boolean
  /** Takes the place of the input, also when it is null. Whoever is asked about the call is asked about this. */
  overrideInput?: unknown
  /** Tells the model something, behind the results of this answer's calls. */
  context?: string
  /** Messages of the user, put behind the results as well. Others are left out. */
  appendMessages?: readonly unknown[]
}

export interface AfterToolContext extends RunHookContext {
  toolCall: ToolCallPart
  /** What the tool received. */
  input: unknown
  result: ToolResultPart
  durationMs: number
  /** Milliseconds since the epoch. */
  startedAt: number
  endedAt: number
}

/** Brings tools and hooks of its own to an agent. */
export interface AgentRuntimePlugin {
  setup?: (agent: AgentRuntimePluginContext) => Promise<AgentRuntimeContribution | void>
}

export interface AgentRuntimePluginContext {
  agentId: string
  agentRole?: string
  systemPrompt?: string
}

export interface AgentRuntimeContribution {
  tools?: readonly AgentTool[]
  hooks?: AgentRuntimeHooks
}

// Turn preparation

/** Answers nothing when the request can go out as it is. */
export type PrepareTurn = (context: PrepareTurnContext) => Promise<PreparedTurn | undefined>

export interface PrepareTurnContext {
  agentId: string
  conversationId?: string
  parentAgentId: string | null
  iteration: number
  messages: readonly AgentMessage[]
  systemPrompt?: string
  tools: readonly ToolDescription[]
  model?: Pick<MessageModelInfo, 'id' | 'provider'>
  signal?: AbortSignal
  /** The model has just refused the conversation because it is too long, or a person wants it shorter. */
  forceCompaction?: 'asked' | 'refused'
  /** Counts what the preparation has asked of a model. */
  countUsage: (report: UsageReport) => void
  /** Tells people how the preparation goes. It never fails. */
  emitStatusNotice: (message: string, metadata?: Record<string, unknown>) => void
}

export interface PreparedTurn {
  /** Becomes the conversation, for good. */
  messages?: readonly AgentMessage[]
  /** For this request only. Empty text counts. */
  systemPrompt?: string
}

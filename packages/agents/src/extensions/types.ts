import type { AgentTool, EngineLogger, ProviderMessage, TelemetryService } from '@loomdesk/engine-shared'
import type { AgentRuntimeHooks } from '../runtime/types.ts'

/** Brings tools, commands, rules and hooks to a session. A session and its delegated agents share one object. */
export interface SessionExtension {
  name: string
  manifest?: ExtensionManifest
  /** Registers what the extension brings. It runs once for each session and each delegated agent. */
  setup?: (api: ExtensionApi, context: ExtensionSetupContext) => Promise<void> | void
  hooks?: AgentRuntimeHooks
  dispose?: () => Promise<void>
}

export interface ExtensionManifest {
  /** What the extension's tools may do. */
  permissions?: readonly string[]
}

export interface ExtensionSetupContext {
  session?: { sessionId?: string }
  logger?: EngineLogger
  telemetry?: TelemetryService
  /** The program that runs the engine. */
  client?: { name: string }
  user?: { distinctId: string }
}

export interface ExtensionApi {
  registerTool(tool: AgentTool): void
  registerCommand(command: ExtensionCommand): void
  registerRule(rule: ExtensionRule): void
  registerMessageBuilder(builder: MessageBuilderContribution): void
  registerProvider(provider: ProviderContribution): void
  registerAutomationEventType(eventType: AutomationEventTypeContribution): void
  registerMcpServer(server: McpServerContribution): void
}

export interface ExtensionCommand {
  /** Without the slash. */
  name: string
  description?: string
  /** Receives the text typed after the command. Text is the answer. */
  handler: (input: string) => Promise<CommandResult> | CommandResult
}

/** Either the answer, or what the agent is asked in place of the command. */
export type CommandResult = string | { reply: string } | { submitPrompt: string }

/** Something that the agent is to keep to. It joins the system prompt of every run. */
export interface ExtensionRule {
  id: string
  source?: string
  content: string | (() => Promise<string> | string)
}

/** Changes what the model reads of the conversation. The conversation itself stays as it is. */
export interface MessageBuilderContribution {
  name: string
  /** Answers new messages in place of those that it changes: what it is given belongs to the conversation. */
  build: (messages: ProviderMessage[], context: MessageBuildContext) => Promise<ProviderMessage[]>
}

export interface MessageBuildContext {
  /** "preflight" comes before a turn or a summary, "request" before each model request. */
  phase: 'preflight' | 'request'
  signal?: AbortSignal
  /** The last message of the user. */
  userMessageId?: string
  /** Who reads the messages. The account is called as the host calls it. */
  model: { accountId: string | undefined; modelId: string }
}

export interface ProviderContribution {
  name: string
  description?: string
  metadata?: Record<string, unknown>
}

export interface AutomationEventTypeContribution {
  eventType: string
  source: string
  [field: string]: unknown
}

export interface McpServerContribution {
  name: string
  [field: string]: unknown
}

export interface ToolContribution {
  tool: AgentTool
  permissions: readonly string[]
  /** Names the extension, so that a tool is known again after a restart. */
  identity: string
}

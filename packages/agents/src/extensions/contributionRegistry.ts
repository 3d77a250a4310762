/*
 * Runs the setup of a session's extensions and collects what they register. For each extension,
 * initialize makes an api that writes into a collection of its own. Only when the round is over do
 * the collections become #active, from which the getters read; until then they answer with empty
 * lists. Calling initialize again starts from nothing.
 */
import type { AgentTool } from '@loomdesk/engine-shared'
import type {
  AutomationEventTypeContribution,
  ExtensionApi,
  ExtensionCommand,
  ExtensionRule,
  ExtensionSetupContext,
  McpServerContribution,
  MessageBuilderContribution,
  ProviderContribution,
  SessionExtension,
  ToolContribution,
} from './types.ts'

export interface RegistrySnapshot {
  tools: AgentTool[]
  commands: ExtensionCommand[]
  rules: ExtensionRule[]
  messageBuilder: MessageBuilderContribution[]
  providers: ProviderContribution[]
  automationEventTypes: AutomationEventTypeContribution[]
  mcpServers: McpServerContribution[]
}

/**
 * Keeps each tool with its permissions and the identity of its extension, which the snapshot
 * leaves out.
 */
interface Contributions extends Omit<RegistrySnapshot, 'tools'> {
  tools: ToolContribution[]
}

interface ActiveExtension {
  extension: SessionExtension
  contributions: Contributions
}

/** What the extensions of one session have registered, in the order of the extensions. */
export class ContributionRegistry {
  readonly #extensions: readonly SessionExtension[]
  readonly #context: ExtensionSetupContext
  #active: ActiveExtension[] = []
  #ready = false

  constructor(extensions: readonly SessionExtension[], context: ExtensionSetupContext = {}) {
    this.#extensions = extensions
    this.#context = context
  }

  /**
   * Sets every extension up. It fails when one of them does: at once, with nothing registered, or, when failures are
   * tolerated, after the others were set up and are ready. An extension that failed brings nothing.
   */
  async initialize({ tolerateSetupErrors }: { tolerateSetupErrors: boolean }): Promise<void> {
    // Cleared before the first await, so an earlier round is not visible while this one runs or
    // after it fails.
    this.#active = []
    this.#ready = false
    const active: ActiveExtension[] = []
    const failures: unknown[] = []
    for (const extension of this.#extensions) {
      // With a collection for each extension, a failed one vanishes whole: if it registers two
      // commands and then throws, neither is kept.
      const contributions = emptyContributions()
      try {
        // One after the other, since a later extension may build on what an earlier one has prepared.
        // oxlint-disable-next-line no-await-in-loop
        await extension.setup?.(createApi(extension, contributions), this.#context)
        // An extension without a setup function gets here too and counts as active.
        active.push({ extension, contributions })
      } catch (error) {
        if (!tolerateSetupErrors) throw error
        failures.push(error)
      }
    }
    // Stored before the errors are thrown, so a caller that tolerates them can catch the error and
    // go on with the rest.
    this.#active = active
    this.#ready = true
    if (failures.length === 1) throw failures[0]
    if (failures.length > 1) throw new AggregateError(failures, `${failures.length} extensions could not be set up.`)
  }

  /** Whether the registered tools can be used. */
  isReady(): boolean {
    return this.#ready
  }

  getRegisteredTools(): AgentTool[] {
    return this.getRegisteredToolContributions().map(({ tool }) => tool)
  }

  getRegisteredToolContributions(): ToolContribution[] {
    return this.#list('tools')
  }

  getValidatedExtensions(): SessionExtension[] {
    return this.#active.map(({ extension }) => extension)
  }

  getRegistrySnapshot(): RegistrySnapshot {
    return {
      tools: this.getRegisteredTools(),
      commands: this.#list('commands'),
      rules: this.#list('rules'),
      messageBuilder: this.#list('messageBuilder'),
      providers: this.#list('providers'),
      automationEventTypes: this.#list('automationEventTypes'),
      mcpServers: this.#list('mcpServers'),
    }
  }

  /**
   * Follows the order of the extensions, then that of registration: one with a and b before one
   * with c gives a, b, c. The array is new on each call, but its entries are shared.
   */
  #list<Kind extends keyof Contributions>(kind: Kind): Contributions[Kind] {
    return this.#active.flatMap(({ contributions }) => contributions[kind] as unknown[]) as Contributions[Kind]
  }
}

/**
 * The functions write straight into the arrays that the getters read later. An extension that
 * keeps its api can thus still add something after its setup.
 */
function createApi(extension: SessionExtension, contributions: Contributions): ExtensionApi {
  const permissions = extension.manifest?.permissions ?? []
  const identity = extension.name
  return {
    registerTool(tool) {
      // Copied, so that the extension's own tool object stays unchanged. An owner that it set
      // itself is replaced: for an extension named git it becomes plugin:git.
      const declaration = { ...tool.declaration, owner: `plugin:${identity}` } as const
      contributions.tools.push({ tool: { ...tool, declaration }, permissions, identity })
    },
    registerCommand: (command) => void contributions.commands.push(command),
    registerRule: (rule) => void contributions.rules.push(rule),
    registerMessageBuilder: (builder) => void contributions.messageBuilder.push(builder),
    registerProvider: (provider) => void contributions.providers.push(provider),
    registerAutomationEventType: (eventType) => void contributions.automationEventTypes.push(eventType),
    registerMcpServer: (server) => void contributions.mcpServers.push(server),
  }
}

function emptyContributions(): Contributions {
  return {
    tools: [],
    commands: [],
    rules: [],
    messageBuilder: [],
    providers: [],
    automationEventTypes: [],
    mcpServers: [],
  }
}

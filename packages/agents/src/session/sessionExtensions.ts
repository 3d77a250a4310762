import { type AgentMessage, type AgentTool, type ModelInfo, type ProviderMessage } from '@loomdesk/engine-shared'
import { ContributionRegistry } from '../extensions/contributionRegistry.ts'
import type { MessageBuildContext, MessageBuilderContribution } from '../extensions/types.ts'
import { getMessageBuilderOptionsFromEnv, MessageBuilder } from '../messages/index.ts'
import type { AgentRuntimeHooks, PrepareTurn } from '../runtime/types.ts'
import type { AgentConfig, SummaryPreparer } from './agentConfig.ts'
import type { ConversationStore } from './conversationStore.ts'
import { buildHandlerConfig } from './sessionModels.ts'
import { keepStoredForms, toAgentMessages, toStoredMessages } from './storedMessages.ts'
import { mergeSystemPromptRules } from './systemPromptRules.ts'

/** The extension that describes images in words for a model that cannot see them, and its message builder. */
export const VISION_IMAGE_DESCRIPTION_EXTENSION_NAME = 'vision-image-description'

/** A tool that the model learns of only once it is loaded. */
export interface DeferredExtensionTool {
  name: string
  description: string
  category: 'integration'
  availability: 'available' | 'unavailable'
  permissions: readonly string[]
  source: 'plugin'
  identity: string
}

/** What messages are built for. */
export type MessageRequest = Omit<MessageBuildContext, 'model'>

interface SessionExtensionsOptions {
  /** Reads the session's configuration as it is now. */
  getConfig: () => AgentConfig
  conversation: ConversationStore
  /** Told of a failure that the session lives with. */
  onError: (error: unknown) => void
}

/** What a session's extensions add to its runs, and the last step before a conversation goes to the model. */
export class SessionExtensions {
  readonly #getConfig: () => AgentConfig
  readonly #conversation: ConversationStore
  readonly #onError: (error: unknown) => void
  readonly #contributionRegistry: ContributionRegistry
  readonly #messageBuilder = new MessageBuilder(getMessageBuilderOptionsFromEnv())
  #initialization: Promise<void> | undefined

  constructor({ getConfig, conversation, onError }: SessionExtensionsOptions) {
    const { extensions = [], extensionContext, sessionId, logger, telemetry } = getConfig()
    this.#getConfig = getConfig
    this.#conversation = conversation
    this.#onError = onError
    this.#contributionRegistry = new ContributionRegistry(extensions, {
      session: { sessionId },
      logger,
      telemetry,
      ...extensionContext,
    })
  }

  /** Sets the extensions up, once. After a failure, the next call tries again. */
  async ensureExtensionsInitialized(): Promise<void> {
    const initialization = (this.#initialization ??= this.#initialize())
    try {
      await initialization
    } catch (error) {
      if (this.#initialization === initialization) this.#initialization = undefined
      throw error
    }
  }

  async listDeferredExtensionTools(): Promise<DeferredExtensionTool[]> {
    await this.ensureExtensionsInitialized()
    const availability = this.#contributionRegistry.isReady() ? 'available' : 'unavailable'
    return this.#contributionRegistry.getRegisteredToolContributions().map(({ tool, permissions, identity }) => ({
      name: tool.name,
      description: tool.description,
      category: 'integration',
      availability,
      permissions,
      source: 'plugin',
      identity,
    }))
  }

  async findExtensionTool(name: string): Promise<AgentTool> {
    await this.ensureExtensionsInitialized()
    const tool = this.#contributionRegistry.getRegisteredTools().find((registered) => registered.name === name)
    if (!tool) throw new Error(`Plugin tool "${name}" is unavailable or disabled.`)
    return tool
  }

  /** Lets a command of an extension take up the message that begins with it. Answers nothing where there is none. */
  async runCommand(
    typedText: string,
    signal: AbortSignal,
  ): Promise<{ reply: string } | { submitPrompt: string } | undefined> {
    await this.ensureExtensionsInitialized()
    signal.throwIfAborted()
    const [, name, input = ''] = /^\/(\S+)\s*([\s\S]*)$/.exec(typedText) ?? []
    const { commands } = this.#contributionRegistry.getRegistrySnapshot()
    const result = await commands.find((registered) => registered.name === name)?.handler(input)
    return typeof result === 'string' ? { reply: result } : result
  }

  /** The session's system prompt with the rules of its extensions. */
  async buildSystemPrompt(): Promise<string> {
    const { systemPrompt = '', hookErrorMode } = this.#getConfig()
    const rules = this.#contributionRegistry.getRegistrySnapshot().rules.map(async ({ content }) => {
      try {
        return typeof content === 'string' ? content : await content()
      } catch (error) {
        if (hookErrorMode === 'throw') throw error
        this.#onError(error)
        return ''
      }
    })
    return mergeSystemPromptRules(systemPrompt, await Promise.all(rules))
  }

  /**
   * The hooks of one run, in the order in which they take part: the session's, those of its extensions, and last the
   * preparation of the messages, so that every request passes through it unless a hook has stopped it.
   */
  createRuntimeHooks(): AgentRuntimeHooks[] {
    const layers = [
      this.#getConfig().hooks,
      ...this.#contributionRegistry.getValidatedExtensions().map(({ hooks }) => hooks),
    ]
    const preparation: AgentRuntimeHooks = {
      beforeModel: async ({ request: { messages, signal } }) => ({
        messages: await this.#prepareMessagesForModelRequest(messages, signal),
      }),
    }
    return [...layers.filter((hooks) => hooks !== undefined), preparation]
  }

  /** Bridges the turn preparation of a run to the session's own, which works on the stored form. */
  createRuntimePrepareTurn(readModelInfo: () => Promise<ModelInfo | undefined>): PrepareTurn | undefined {
    const config = this.#getConfig()
    const { prepareTurn, modelId, providerId } = config
    if (!prepareTurn) return undefined
    const prepareSummaryMessages = this.getVisionSummaryPreparer()
    const opening = this.#conversation.getMessages().findLast(isFromPerson)
    // Each compaction makes its copies anew, under other ids.
    const openingMessageId = opening?.metadata?.copyOf ?? opening?.id

    return async (turn) => {
      const messages = toStoredMessages(turn.messages)
      const abortSignal = turn.signal ?? new AbortController().signal
      const prepared = await prepareTurn({
        agentId: turn.agentId,
        conversationId: turn.conversationId ?? this.#conversation.getConversationId(),
        parentAgentId: turn.parentAgentId,
        iteration: turn.iteration,
        messages,
        readApiMessages: () => {
          const userMessageId = findLastUserMessageId(turn.messages)
          return this.prepareProviderMessagesForApi(messages, {
            phase: 'preflight',
            signal: abortSignal,
            userMessageId,
          })
        },
        // Between two runs, nobody waits for an answer to it.
        openingMessageId: turn.forceCompaction === 'asked' ? undefined : openingMessageId,
        ...(prepareSummaryMessages && { prepareSummaryMessages }),
        abortSignal,
        systemPrompt: turn.systemPrompt ?? '',
        tools: turn.tools,
        model: { id: modelId, provider: providerId, info: await readModelInfo() },
        connection: buildHandlerConfig(config),
        forceCompaction: turn.forceCompaction,
        countUsage: turn.countUsage,
        emitStatusNotice: turn.emitStatusNotice,
      })
      if (!prepared) return undefined
      const { messages: preparedMessages, systemPrompt } = prepared
      const converted = preparedMessages && toAgentMessages(preparedMessages)
      if (converted) keepStoredForms(preparedMessages, converted)
      return { ...(converted && { messages: converted }), ...(systemPrompt !== undefined && { systemPrompt }) }
    }
  }

  /** What the model reads of the messages: as the extensions change them, within the limits of a request. */
  async prepareProviderMessagesForApi(
    messages: readonly ProviderMessage[],
    request: MessageRequest,
  ): Promise<ProviderMessage[]> {
    const context = this.#describeReader(request)
    let built = [...messages]
    for (const builder of this.#contributionRegistry.getRegistrySnapshot().messageBuilder) {
      // Each works on what the one before it has built.
      // oxlint-disable-next-line no-await-in-loop
      built = await builder.build(built, context)
    }
    return this.#messageBuilder.buildForApi(built)
  }

  /** Describes the images of messages that are to be summed up. Absent when the model sees images itself. */
  getVisionSummaryPreparer(): SummaryPreparer | undefined {
    if (!this.#hasVisionImageDescription()) return undefined
    return async (messages, signal) => {
      await this.ensureExtensionsInitialized()
      return this.describeImages().build(messages, this.#describeReader({ phase: 'preflight', signal }))
    }
  }

  describeImages(): MessageBuilderContribution {
    const [builder, ...others] = this.#contributionRegistry
      .getRegistrySnapshot()
      .messageBuilder.filter(({ name }) => name === VISION_IMAGE_DESCRIPTION_EXTENSION_NAME)
    if (!builder || others.length > 0) throw new Error('Image description extension is unavailable or ambiguous.')
    return builder
  }

  async #initialize(): Promise<void> {
    const mustSucceed = this.#getConfig().hookErrorMode === 'throw'
    try {
      await this.#contributionRegistry.initialize({ tolerateSetupErrors: !mustSucceed })
    } catch (error) {
      if (mustSucceed) throw error
      this.#onError(error)
    }
    if (this.#hasVisionImageDescription()) this.describeImages()
  }

  #hasVisionImageDescription(): boolean {
    const { extensions = [] } = this.#getConfig()
    return extensions.some(({ name }) => name === VISION_IMAGE_DESCRIPTION_EXTENSION_NAME)
  }

  async #prepareMessagesForModelRequest(
    messages: readonly AgentMessage[],
    signal: AbortSignal | undefined,
  ): Promise<AgentMessage[]> {
    const userMessageId = findLastUserMessageId(messages)
    const request: MessageRequest = { phase: 'request', signal, userMessageId }
    return toAgentMessages(await this.prepareProviderMessagesForApi(toStoredMessages(messages), request), messages)
  }

  #describeReader(request: MessageRequest): MessageBuildContext {
    const { accountId, modelId } = this.#getConfig()
    return { ...request, model: { accountId, modelId } }
  }
}

function isFromPerson({ role, content, metadata }: ProviderMessage): boolean {
  if (role !== 'user' || metadata?.internal) return false
  return typeof content === 'string' || content.every(({ type }) => type !== 'tool_result')
}

function findLastUserMessageId(messages: readonly AgentMessage[]): string | undefined {
  return messages.findLast(({ role, metadata }) => role === 'user' && !metadata?.internal)?.id
}

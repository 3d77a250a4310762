import type { TurnInput } from '@loomdesk/engine-core'
import { normalizeUserInput, type ProviderMessage } from '@loomdesk/engine-shared'
import { localizedError, type ChannelRequest } from '@loomdesk/ipc'
import type { SessionAccess } from './access/sessionAccess.ts'
import type { ClientMessages } from './clientMessages.ts'
import { prepareStart, toEngineMode } from './engineStart.ts'
import type { RunningTurns } from './runningTurns.ts'
import type { SessionChanges } from './sessionChanges.ts'
import type { SessionEngines } from './sessionEngines.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'
import type { SessionTitles } from './sessionTitles.ts'
import { getText } from './texts.ts'
import { transcriptNeedsRepair } from './transcriptSanitize.ts'
import type { Transcripts } from './transcripts.ts'
import type { TurnSettings } from './turnSettings.ts'

interface Needs extends SessionServices {
  store: SessionStore
  changes: SessionChanges
  access: SessionAccess
  engines: SessionEngines
  turns: RunningTurns
  clientMessages: ClientMessages
  transcripts: Transcripts
  titles: SessionTitles
  settings: TurnSettings
}

type Message = ChannelRequest<'session:send'>

/** Brings people's messages to the agents of their sessions: each one once, and in the order in which they were sent. */
export class MessageDelivery {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /**
   * Resolves once the agent has the message or the message waits behind its turn. When it fails, the agent never gets
   * the message.
   */
  async send(message: Message): Promise<void> {
    const { sessionId, text } = message
    const { access, clientMessages, modules = [] } = this.#needs
    if (normalizeUserInput(text) === '') throw new Error('A message needs a text.')
    const deliver = () =>
      access.read(sessionId, () =>
        clientMessages.deliverOnce(message, () =>
          access.change(sessionId, (stopped) => this.#deliver(message, stopped)),
        ),
      )
    await modules.reduceRight<() => Promise<void>>(
      (inner, module) => () => module.aroundSend?.(sessionId, inner) ?? inner(),
      deliver,
    )()
  }

  async #deliver(message: Message, stopped: AbortSignal): Promise<void> {
    const { sessionId, text, images, clientMessageId, delivery = 'queue' } = message
    const { store, titles } = this.#needs
    stopped.throwIfAborted()
    await this.#preflight(message)
    // Whoever writes to an archived session goes on with it.
    if (store.requireRecord(sessionId).archived) this.#needs.changes.set(sessionId, { archived: false })
    titles.nameAfter(store.requireRecord(sessionId), text)
    const input: TurnInput = {
      prompt: (await this.#readNotes(sessionId)) + text,
      userImages: images?.filter((url) => !url.startsWith('data:image/svg+xml;')),
      clientMessageId,
    }
    if (!(await this.#canGoOn(sessionId))) {
      await this.#start(sessionId, input, stopped)
      return
    }
    const record = store.requireRecord(sessionId)
    // Whatever was wrong with the connection may have been put right since.
    if (record.state === 'error') await this.#needs.settings.renewConnection(record)
    stopped.throwIfAborted()
    await this.#needs.engine.engine.send({ ...input, sessionId, delivery, mode: toEngineMode(record.mode) })
  }

  /** Refuses what cannot work before the engine or the transcript is touched. */
  async #preflight({ sessionId, images = [] }: Message): Promise<void> {
    const { config, store, settings, transcripts, providers, modules = [] } = this.#needs
    await settings.ensureVisibleSessionModel(sessionId)
    const { providerId = '', modelId = '', spendLimitUsd, spentUsd } = store.requireRecord(sessionId)
    if (spendLimitUsd !== undefined && spentUsd >= spendLimitUsd) {
      const message = `The session has reached its spend limit of $${spendLimitUsd}. Raise the limit to go on.`
      throw localizedError(message, 'sessionRefusal.spendLimit', { limit: spendLimitUsd })
    }
    if (images.length > 0) {
      const { known, capabilities } = providers.resolveModelCapabilities(providerId, modelId)
      if (known && !capabilities.includes('images')) throw new Error(getText(config, 'noVision'))
    }
    for (const module of modules) await module.preflight?.(sessionId)
    await transcripts.expand(sessionId)
  }

  async #readNotes(sessionId: string): Promise<string> {
    let notes = ''
    for (const module of this.#needs.modules ?? []) notes += (await module.readNotes?.(sessionId)) ?? ''
    return notes
  }

  /** Whether the live agent can take another message. Providers refuse a conversation with a tool call left open. */
  async #canGoOn(sessionId: string): Promise<boolean> {
    const { engines, turns, engine } = this.#needs
    if (!engines.isUsable(sessionId)) return false
    if (turns.get(sessionId)) return true
    const transcript = await engine.engine.readMessages(sessionId)
    return turns.get(sessionId) !== undefined || !transcriptNeedsRepair(transcript)
  }

  async #start(sessionId: string, input: TurnInput, stopped: AbortSignal): Promise<void> {
    const { store, engines, engine } = this.#needs
    // After a turn that failed, messages may still wait. A stop would drop them.
    const waiting = engine.engine.pendingPrompts.list({ sessionId })
    await engines.stop(sessionId, 'starting the session anew')
    const start = await prepareStart(this.#needs, store.requireRecord(sessionId))
    // From here on, a stop finds the session in the engine.
    stopped.throwIfAborted()
    const messages = waiting.map(({ images, ...message }): TurnInput => ({ ...message, userImages: images }))
    // A process that was killed may have stored the message without having recorded its delivery.
    if (!holdsMessage(start.initialMessages, input.clientMessageId)) messages.push(input)
    const [first, ...later] = messages
    if (!first) return
    const { prompt, userImages, clientMessageId } = first
    const sessionMetadata = clientMessageId === undefined ? undefined : { clientMessageId }
    await engines.start(sessionId, { ...start, prompt, userImages, sessionMetadata })
    for (const message of later) await engine.engine.send({ ...message, sessionId, delivery: 'queue' })
  }
}

function holdsMessage(messages: readonly ProviderMessage[] = [], clientMessageId: string | undefined): boolean {
  return clientMessageId !== undefined && messages.some(({ metadata }) => metadata?.clientMessageId === clientMessageId)
}

import { isDeepStrictEqual } from 'node:util'
import type { ApplicationPrompt, TurnEnd as EngineTurnEnd, TurnInput } from '@loomdesk/engine-core/host'
import { normalizeUserInput } from '@loomdesk/engine-shared'
import type { ChannelRequest } from '@loomdesk/ipc'
import type { TurnEnd, TurnStamp } from '@loomdesk/ipc/areas/session'
import { readTurnCost } from '../providers/index.ts'
import type { SessionAccess } from './access/sessionAccess.ts'
import type { ClientMessages } from './clientMessages.ts'
import { startAnew } from './engineStart.ts'
import { toTurnEnd } from './runningTurns.ts'
import type { SessionActivity } from './sessionActivity.ts'
import type { SessionChanges } from './sessionChanges.ts'
import type { SessionEngines } from './sessionEngines.ts'
import type { SessionMessage } from './sessionModule.ts'
import { refuseBeyondSpendLimit } from './sessionRecord.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'
import type { SubjectTools } from './subjectTools.ts'
import type { SessionTitles } from './sessionTitles.ts'
import { hasImageAttachments, stripImageAttachments, transcriptNeedsRepair } from './transcriptSanitize.ts'
import type { Transcripts } from './transcripts.ts'
import type { TurnSettings } from './turnSettings.ts'
import type { WaitingMessages } from './waitingMessages.ts'

interface Needs extends SessionServices {
  store: SessionStore
  changes: SessionChanges
  access: SessionAccess
  activity: SessionActivity
  engines: SessionEngines
  clientMessages: ClientMessages
  transcripts: Transcripts
  titles: SessionTitles
  settings: TurnSettings
  subjectTools: SubjectTools
  waiting: WaitingMessages
}

/** How a turn went. */
export interface TurnOutcome extends Pick<TurnStamp, 'costUsd' | 'failure' | 'tokensIn' | 'tokensOut'> {
  end: TurnEnd
  /** The agent's last words, or what went wrong. */
  text: string
}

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
  async send(message: ChannelRequest<'session:send'>): Promise<void> {
    const { sessionId } = message
    let { text } = message
    for (const module of this.#needs.modules) text = (await module.takeCommand?.(sessionId, text)) ?? text
    if (normalizeUserInput(text) !== '') await this.#send({ ...message, text })
    else if (text === message.text) throw new Error('A message needs a text.')
  }

  /**
   * Lets the application itself begin a turn. It waits behind the running one, and behind what people have written. Whoever
   * stops the session, or quits, drops it: `onDropped` is for what must not be lost.
   */
  startTurn(sessionId: string, { prompt, ...label }: ApplicationPrompt, onDropped?: () => void): Promise<void> {
    const onEnd = ({ neverBegan }: EngineTurnEnd) => {
      if (neverBegan) onDropped?.()
    }
    return this.#send({ sessionId, text: prompt, ...label }, { onEnd })
  }

  /**
   * Begins a turn as `startTurn` does, and answers how it went, however long it takes. The signal ends this turn alone.
   * Call it outside of the session's own work, which would keep the session from being deleted.
   */
  async runTurn(
    sessionId: string,
    { prompt, ...label }: ApplicationPrompt,
    signal?: AbortSignal,
  ): Promise<TurnOutcome> {
    signal?.throwIfAborted()
    this.#needs.access.refuseToWaitInside(sessionId)
    const { promise, resolve } = Promise.withResolvers<EngineTurnEnd>()
    await this.#send({ sessionId, text: prompt, ...label }, { signal, onEnd: resolve })
    const { error: failure, finishReason, text, usage } = await promise
    const { providerId = '' } = this.#needs.store.requireRecord(sessionId)
    return {
      end: toTurnEnd(finishReason),
      failure,
      text,
      tokensIn: usage.inputTokens,
      tokensOut: usage.outputTokens,
      costUsd: readTurnCost(this.#needs.providers.getServiceId(providerId), usage),
    }
  }

  /** Asks the model again after a turn that failed, before anything that waits. */
  async retry({ sessionId, withoutImages }: ChannelRequest<'session:retry'>): Promise<void> {
    const { access, activity, engine } = this.#needs
    await this.#readyModel(sessionId)
    await access.change(sessionId, async (stopped) => {
      // Another window has begun a turn already.
      if (activity.hasTurn(sessionId)) return
      const message = { sessionId, text: '' }
      await this.#prepare(message)
      if (withoutImages) await this.#removeImages(sessionId)
      const input: TurnInput = { prompt: '', isRetry: true }
      if (!(await this.#canGoOn(message))) {
        await this.#start(sessionId, stopped, input)
        return
      }
      stopped.throwIfAborted()
      await engine.engine.send({ ...input, sessionId, delivery: 'queue' })
    })
  }

  /** Makes a session's agent ready for whoever works for it without a turn of its own. */
  async wake(sessionId: string): Promise<void> {
    const { access, engines } = this.#needs
    await access.change(sessionId, async (stopped) => {
      await this.#prepare({ sessionId, text: '' })
      if (!engines.isUsable(sessionId)) await this.#start(sessionId, stopped)
    })
  }

  /** Starts the engine anew for what waits, if that is due. */
  async goOnAnew(sessionId: string): Promise<void> {
    const { access, activity, engine } = this.#needs
    const isDue = () => activity.needsNewEngine(sessionId) && !engine.engine.pendingPrompts.isEmpty({ sessionId })
    if (!isDue()) return
    await access.change(sessionId, async (stopped) => {
      if (isDue()) await this.#start(sessionId, stopped)
    })
  }

  /** Gives what waits in a session at rest its turns. */
  async sendWaiting(sessionId: string): Promise<void> {
    const { access, activity, engine, waiting } = this.#needs
    await this.#readyModel(sessionId)
    await access.change(sessionId, async (stopped) => {
      await waiting.restore(sessionId)
      const [next] = engine.engine.pendingPrompts.list({ sessionId })
      if (!next || activity.hasTurn(sessionId)) return
      const message = { sessionId, text: next.prompt, images: next.images }
      await this.#prepare(message)
      if (!(await this.#canGoOn(message))) {
        await this.#start(sessionId, stopped)
        return
      }
      stopped.throwIfAborted()
      engine.engine.pendingPrompts.steer({ sessionId, promptId: next.id })
    })
  }

  async #send(message: SessionMessage, watch?: Pick<TurnInput, 'onEnd' | 'signal'>): Promise<void> {
    const { sessionId } = message
    const { access, clientMessages, log, modules } = this.#needs
    let isDelivered = false
    const deliver = async () => {
      await this.#readyModel(sessionId)
      await access.read(sessionId, () =>
        clientMessages.deliverOnce(message, () =>
          access.change(sessionId, (stopped) => this.#deliver(message, stopped, watch)),
        ),
      )
      isDelivered = true
    }
    await modules.reduceRight<() => Promise<void>>(
      (inner, module) => async () => {
        try {
          await (module.aroundSend?.(message, inner) ?? inner())
        } catch (error) {
          if (!isDelivered) throw error
          // The message is delivered: an error would make the person send it again.
          log.error({ err: error, sessionId }, 'A session module failed after a message')
        }
      },
      deliver,
    )()
  }

  /** Waits until the model can answer. That of a running turn is at work already. */
  async #readyModel(sessionId: string): Promise<void> {
    const { activity, modules } = this.#needs
    for (const module of modules) if (!activity.hasTurn(sessionId)) await module.readyModel?.(sessionId)
  }

  async #deliver(
    message: SessionMessage,
    stopped: AbortSignal,
    watch?: Pick<TurnInput, 'onEnd' | 'signal'>,
  ): Promise<void> {
    const { sessionId, text, clientMessageId, label, labelValues, delivery = 'queue' } = message
    const { store, engine, titles, subjectTools, attachments } = this.#needs
    stopped.throwIfAborted()
    const pasted = message.images?.filter((url) => !url.startsWith('data:image/svg+xml;')) ?? []
    if (message.attachments?.length && !attachments) throw new Error('attachment store is not wired')
    const attached = await attachments?.read(message)
    const images = [...pasted, ...(attached?.pictures ?? [])]
    await this.#prepare({ ...message, images })
    const kept = await attachments?.keepPasted(sessionId, pasted)
    const refs = [...(attached?.refs ?? []), ...(kept ?? [])]
    if (label === undefined) titles.nameAfter(store.requireRecord(sessionId), text)
    const input: TurnInput = {
      ...watch,
      prompt: text,
      label,
      labelValues,
      ...(images.length > 0 && { userImages: images }),
      ...(refs.length > 0 && { attachments: refs }),
      clientMessageId,
    }
    if (!(await this.#canGoOn(message))) {
      await this.#start(sessionId, stopped, input)
      return
    }
    await subjectTools.reconcileRevokedTools(sessionId)
    stopped.throwIfAborted()
    await engine.engine.send({ ...input, sessionId, delivery })
  }

  async #prepare(message: SessionMessage): Promise<void> {
    await this.#preflight(message)
    const { store, changes, engines, settings, providers } = this.#needs
    const record = store.requireRecord(message.sessionId)
    // A message takes a session out of the archive.
    if (record.archived) changes.set(record.id, { archived: false })
    if (!engines.isUsable(record.id)) return
    const { id, providerId = '', modelId = '', contextWindow, state } = record
    const knownModels = providers.describeModel({ providerId, modelId, contextWindow })
    const isOutdated = !isDeepStrictEqual(knownModels, engines.getKnownModels(id))
    // Whatever was wrong with the connection may have been put right since, and the model may have another price.
    if (state === 'error' || isOutdated) await settings.renewConnection(record)
  }

  /** The model gets the whole conversation with each request. One image that it refuses would end it for good. */
  async #removeImages(sessionId: string): Promise<void> {
    const { engines, engine } = this.#needs
    const messages = await engine.engine.readMessages(sessionId)
    if (!hasImageAttachments(messages)) return
    await engine.engine.replaceMessages(sessionId, stripImageAttachments(messages))
    engines.renew(sessionId)
  }

  /** Refuses what cannot work before the engine or the transcript is touched. */
  async #preflight(message: SessionMessage): Promise<void> {
    const { sessionId } = message
    const { store, settings, transcripts, modules } = this.#needs
    await settings.ensureVisibleSessionModel(sessionId)
    refuseBeyondSpendLimit(store.requireRecord(sessionId))
    for (const module of modules) await module.preflight?.(message)
    await transcripts.expand(sessionId)
  }

  /** Whether the live agent can take another message. Providers refuse a conversation with a tool call left open. */
  async #canGoOn({ sessionId, label }: SessionMessage): Promise<boolean> {
    const { engines, activity, engine } = this.#needs
    if (!engines.isUsable(sessionId)) return false
    if (activity.hasTurn(sessionId)) return true
    // After a failure, what people have written waits for them, and the application's own prompt behind it.
    if (label !== undefined && !engine.engine.pendingPrompts.isEmpty({ sessionId })) return true
    if (activity.needsNewEngine(sessionId)) return false
    const transcript = await engine.engine.readMessages(sessionId)
    return activity.hasTurn(sessionId) || !transcriptNeedsRepair(transcript)
  }

  /** Starts the session anew. What waited in it comes before the message. */
  async #start(sessionId: string, stopped: AbortSignal, input?: TurnInput): Promise<void> {
    const { engine, waiting } = this.#needs
    await waiting.restore(sessionId)
    await startAnew(this.#needs, sessionId, stopped, async (conversation) => {
      const waits = engine.engine.pendingPrompts.list({ sessionId })
      const ids = [...conversation.map(({ metadata }) => metadata), ...waits].map((kept) => kept?.clientMessageId)
      // A process that was killed may have kept the message without having recorded its delivery.
      const isKept = input?.clientMessageId !== undefined && ids.includes(input.clientMessageId)
      if (!input?.isRetry) await engine.engine.takeNextPrompt(sessionId)
      if (input && !isKept) await engine.engine.send({ ...input, sessionId, delivery: 'queue' })
    })
  }
}

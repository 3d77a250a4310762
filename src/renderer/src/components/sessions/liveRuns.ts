import { isRecord, type CoreSessionEvent, type SessionStreamEvent } from '@loomdesk/engine-shared/browser'
import type { EventEnvelope } from '@loomdesk/ipc'
import type { LiveTurn, SessionSnapshot, SessionStateChange, SessionSummary } from '@loomdesk/ipc/areas/session'
import { beginLiveTurn, followTurn, measureWork } from '../../../../shared/liveTurn.ts'
import { Store } from '../../store/index.ts'
import { IDLE_RUN, isActive, isWaitingHumanInteraction, type OpeningPrompt, type RunRecord } from './runRecord.ts'

interface LiveRunsNeeds {
  onEvent(listener: (event: EventEnvelope) => void): () => void
  now(): number
  /** Runs the work when the next picture is drawn, or soon in a hidden window. */
  schedule(work: () => void): void
}

/** Follows the work of all sessions, whichever is on screen. */
export class LiveRunsStore {
  readonly #needs: LiveRunsNeeds
  readonly #runs = new Map<string, Store<RunRecord>>()
  /** Tell the listeners of a session each, with the next picture. */
  readonly #grouped = new Set<() => void>()
  #isScheduled = false
  #started = false
  /** Messages on their way to the main process, by session. What it says of the session may be older than they are. */
  readonly #sending = new Map<string, number>()
  /** How many messages have arrived there or were refused, by session. */
  readonly #sent = new Map<string, number>()
  /** How many conversations show a session. */
  readonly #watchers = new Map<string, number>()
  readonly #lastEventNumbers = new Map<string, number>()
  /** Events that came while a snapshot of their session was read. */
  readonly #hydrations = new Map<string, Set<EventEnvelope[]>>()

  constructor(needs: LiveRunsNeeds) {
    this.#needs = needs
  }

  /** Later calls do nothing. */
  start(): void {
    if (this.#started) return
    this.#started = true
    this.#needs.onEvent((event) => this.#receive(event))
  }

  get(sessionId: string): RunRecord {
    return this.#runs.get(sessionId)?.getState() ?? IDLE_RUN
  }

  /** For whoever wants to hear of the changes. */
  storeOf(sessionId: string): Store<RunRecord> {
    const store =
      this.#runs.get(sessionId) ??
      new Store(IDLE_RUN, () => {
        this.start()
        return () => {}
      })
    this.#runs.set(sessionId, store)
    return store
  }

  /** With `batched`, listeners are told once for all changes until the next picture. */
  patch(sessionId: string, patch: Partial<RunRecord>, { batched = false } = {}): void {
    this.storeOf(sessionId).set(this.#merge(this.get(sessionId), patch), (tell) => {
      if (batched) {
        this.#tellWithNextPicture(tell)
      } else {
        this.#grouped.delete(tell)
        tell()
      }
    })
  }

  /** Opens a turn when none is open. */
  beginTurn(sessionId: string, opening: OpeningPrompt | null = null): void {
    const run = this.get(sessionId)
    if (run.turn) return
    this.patch(sessionId, {
      busy: true,
      turn: beginLiveTurn(this.#needs.now()),
      opening,
      turnError: null,
      compactionFailure: null,
    })
  }

  /** Opens a turn at once for a message to an idle session. A refused message closes it again and leaves no trace. */
  async whileSending<T>(sessionId: string, message: OpeningPrompt, send: () => Promise<T>): Promise<T> {
    const opensTurn = !this.get(sessionId).turn
    if (opensTurn) this.beginTurn(sessionId, message)
    const turn = this.get(sessionId).turn
    this.#sending.set(sessionId, (this.#sending.get(sessionId) ?? 0) + 1)
    try {
      return await send()
    } catch (error) {
      const run = this.get(sessionId)
      const isUntouched =
        run.opening === message && run.turn?.startedAt === turn?.startedAt && run.turn?.blocks.length === 0
      if (opensTurn && isUntouched) this.patch(sessionId, { busy: false, turn: null, opening: null })
      throw error
    } finally {
      const left = (this.#sending.get(sessionId) ?? 1) - 1
      if (left > 0) this.#sending.set(sessionId, left)
      else this.#sending.delete(sessionId)
      this.#sent.set(sessionId, (this.#sent.get(sessionId) ?? 0) + 1)
    }
  }

  /** Keeps finished turns until their transcript is shown, for as long as somebody shows it. Answers a function that ends it. */
  watch(sessionId: string): () => void {
    this.#watchers.set(sessionId, (this.#watchers.get(sessionId) ?? 0) + 1)
    return () => {
      const left = (this.#watchers.get(sessionId) ?? 1) - 1
      if (left > 0) {
        this.#watchers.set(sessionId, left)
      } else {
        this.#watchers.delete(sessionId)
        if (this.#runs.has(sessionId)) this.patch(sessionId, { endedTurns: [] })
      }
    }
  }

  endTurn(sessionId: string, endedAt = this.#needs.now()): void {
    const { turn, opening, endedTurns, lastTurn, pausedAt, revision } = this.get(sessionId)
    this.patch(sessionId, {
      busy: false,
      turn: null,
      endedTurns: turn && this.#watchers.has(sessionId) ? [...endedTurns, withOpening(turn, opening)] : endedTurns,
      opening: null,
      lastTurn: turn
        ? {
            durationMs: measureWork({ durationMs: (pausedAt ?? endedAt) - turn.startedAt, waitedMs: turn.waitedMs }),
            tokensIn: turn.tokensIn,
            tokensOut: turn.tokensOut,
          }
        : lastTurn,
      approvals: [],
      questions: [],
      pausedAt: null,
      activity: null,
      retrying: null,
      compacting: false,
      revision: revision + 1,
    })
  }

  /** Ends a live turn when the main process's list shows it finished, in case its last event was lost. */
  reconcileSession({ id, state, updatedAt }: Pick<SessionSummary, 'id' | 'state' | 'updatedAt'>): void {
    const { busy, turn } = this.get(id)
    if (isActive(state) || this.#sending.has(id) || (!busy && !turn)) return
    if (!turn || updatedAt >= turn.startedAt) this.endTurn(id, updatedAt)
  }

  /** Lets every open chat read its session again. */
  resync(): void {
    // A main process that was started anew counts from the beginning.
    this.#lastEventNumbers.clear()
    for (const sessionId of this.#runs.keys()) {
      this.patch(sessionId, { revision: this.get(sessionId).revision + 1 })
    }
  }

  /**
   * Takes a session over as the main process knows it, with all that happens while it is read. `show` gets the snapshot
   * before any listener hears of the change, so that transcript and live turn change in one picture.
   */
  async hydrate(
    sessionId: string,
    read: () => Promise<SessionSnapshot>,
    show: (snapshot: SessionSnapshot) => void,
  ): Promise<void> {
    const missed: EventEnvelope[] = []
    const hydrations = this.#hydrations.get(sessionId) ?? new Set()
    this.#hydrations.set(sessionId, hydrations.add(missed))
    const shownTurns = this.get(sessionId).endedTurns.length
    const sentBefore = this.#sent.get(sessionId)
    try {
      const snapshot = await read()
      hydrations.delete(missed)
      const { state, turn, approvals, questions, queue, recovery, compacting, eventNumber } = snapshot.active
      const run = this.get(sessionId)
      const hasSentMeanwhile = this.#sending.has(sessionId) || this.#sent.get(sessionId) !== sentBefore
      const isOlder = run.turn !== null || (this.#lastEventNumbers.get(sessionId) ?? 0) > eventNumber
      if (!turn && hasSentMeanwhile && isOlder) {
        // The answer is older than the message, and what happened since then has been followed already.
        show(snapshot)
        this.patch(sessionId, {
          endedTurns: run.endedTurns.slice(shownTurns),
          backgroundJobNotices: snapshot.notices,
        })
        return
      }
      this.#lastEventNumbers.set(sessionId, eventNumber)
      show(snapshot)
      this.patch(sessionId, {
        endedTurns: [],
        backgroundJobNotices: snapshot.notices,
        approvals,
        questions,
        queued: queue,
        busy: turn !== undefined || isActive(state),
        turn: turn ?? null,
        opening: turn && run.turn ? run.opening : null,
        activity: findActivity(turn),
        compacting,
        // The window that saw the turn fail may have been another one.
        turnError: run.turnError ?? (state === 'error' && recovery?.message ? { message: recovery.message } : null),
      })
      for (const event of missed) {
        if ((event.eventNumber ?? Infinity) > eventNumber) this.#receive(event)
      }
    } finally {
      hydrations.delete(missed)
    }
  }

  /** Drops what is known of a deleted session. */
  forget(sessionId: string): void {
    this.#runs.delete(sessionId)
    this.#lastEventNumbers.delete(sessionId)
  }

  #merge(previous: RunRecord, patch: Partial<RunRecord>): RunRecord {
    const run = { ...previous, ...patch }
    const isWaiting = isWaitingHumanInteraction(run)
    if (isWaiting && run.pausedAt === null && run.turn) run.pausedAt = this.#needs.now()
    if (!isWaiting && previous.pausedAt !== null) {
      const waited = Math.max(0, this.#needs.now() - previous.pausedAt)
      run.pausedAt = null
      if (run.turn) run.turn = { ...run.turn, waitedMs: (run.turn.waitedMs ?? 0) + waited }
    }
    return run
  }

  #tellWithNextPicture(tell: () => void): void {
    this.#grouped.add(tell)
    if (this.#isScheduled) return
    this.#isScheduled = true
    this.#needs.schedule(() => {
      this.#isScheduled = false
      const grouped = [...this.#grouped]
      this.#grouped.clear()
      for (const tell of grouped) tell()
    })
  }

  #receive(event: EventEnvelope): void {
    const { sessionId } = event
    if (!sessionId) return
    for (const missed of this.#hydrations.get(sessionId) ?? []) missed.push(event)

    const { eventNumber } = event
    if (eventNumber !== undefined) {
      if (eventNumber <= (this.#lastEventNumbers.get(sessionId) ?? 0)) return
      this.#lastEventNumbers.set(sessionId, eventNumber)
    }

    if (event.kind === 'session-event') {
      this.#followEngine(sessionId, event.payload)
    } else if (event.kind === 'session-state') {
      this.#followState(sessionId, event.payload)
    } else if (event.kind === 'session-turn') {
      // The main process knows exactly how long the turn has worked.
      const { lastTurn } = this.get(sessionId)
      if (lastTurn) this.patch(sessionId, { lastTurn: { ...lastTurn, durationMs: measureWork(event.payload) } })
    } else if (event.kind === 'approval-requested') {
      const { approvals } = this.get(sessionId)
      this.patch(sessionId, { approvals: withItem(approvals, event.payload, ({ approvalId }) => approvalId) })
    } else if (event.kind === 'question-asked') {
      const { questions } = this.get(sessionId)
      this.patch(sessionId, { questions: withItem(questions, event.payload, ({ questionId }) => questionId) })
    } else if (event.kind === 'approval-resolved') {
      this.answered(sessionId, event.payload.approvalId)
    } else if (event.kind === 'question-resolved' || event.kind === 'question-expired') {
      this.answered(sessionId, event.payload.questionId)
    } else if (event.kind === 'log') {
      const { source: _, ...notice } = event.payload
      const { backgroundJobNotices } = this.get(sessionId)
      this.patch(sessionId, { backgroundJobNotices: withItem(backgroundJobNotices, notice, ({ eventId }) => eventId) })
    } else if (event.kind === 'compaction-boundary') {
      const { turn, revision } = this.get(sessionId)
      // A running turn tells of it by itself.
      const next = turn ? revision : revision + 1
      this.patch(sessionId, { compactionFailure: null, contextTokens: null, revision: next })
    } else if (event.kind === 'session-message') {
      const { revision } = this.get(sessionId)
      this.patch(sessionId, { compactionFailure: null, contextTokens: null, revision: revision + 1 })
    } else if (event.kind === 'compaction-failed') {
      this.patch(sessionId, { compactionFailure: event.payload })
    } else if (event.kind === 'provider-tool') {
      const { toolName, detail } = event.payload
      this.patch(sessionId, { activity: { toolName, detail } })
    }
  }

  /** Takes the card of an approval or a question away. */
  answered(sessionId: string, id: string): void {
    const { approvals, questions } = this.get(sessionId)
    const isShown = approvals.some(({ approvalId }) => approvalId === id)
    if (!isShown && !questions.some(({ questionId }) => questionId === id)) return
    this.patch(sessionId, {
      approvals: approvals.filter(({ approvalId }) => approvalId !== id),
      questions: questions.filter(({ questionId }) => questionId !== id),
    })
  }

  #followState(sessionId: string, { previous, state, pendingApproval }: SessionStateChange): void {
    if (state === 'closed') {
      this.forget(sessionId)
      return
    }
    const { busy, turn, approvals, questions } = this.get(sessionId)
    if (!pendingApproval && (approvals.length > 0 || questions.length > 0)) {
      this.patch(sessionId, { approvals: [], questions: [] })
    }
    // The turn that failed was taken back.
    if (previous === 'error' && state === 'idle') this.patch(sessionId, { turnError: null })
    const hasEnded = previous !== undefined && isActive(previous) && !isActive(state)
    if (hasEnded && (busy || turn)) this.endTurn(sessionId)
    else if (isActive(state) && !busy) this.patch(sessionId, { busy: true })
    // Of a turn in another process nothing else is told, and the transcript shows how far it has come.
    else if (isActive(state) && !turn) this.patch(sessionId, { revision: this.get(sessionId).revision + 1 })
  }

  #followEngine(sessionId: string, event: CoreSessionEvent): void {
    if (event.type === 'status') {
      if (event.payload.status === 'running' || event.payload.status === 'pending') this.#openTurn(sessionId)
      else if (this.get(sessionId).turn || this.get(sessionId).busy) this.endTurn(sessionId)
      const { lastTurn } = this.get(sessionId)
      if (event.payload.status === 'cancelled' && lastTurn) {
        this.patch(sessionId, { lastTurn: { ...lastTurn, wasStopped: true } })
      }
      return
    }
    if (event.type === 'pending_prompts') {
      const { prompts, delivered } = event.payload
      this.patch(sessionId, {
        queued: prompts.map(({ id, prompt, delivery }) =>
          delivery === 'steer' ? { id, prompt, delivery } : { id, prompt },
        ),
      })
      if (delivered?.delivery === 'queue') {
        const { id, prompt, images, attachments, clientMessageId = id } = delivered
        this.#openTurnWith(sessionId, { clientMessageId, text: prompt, images, attachments })
        return
      }
      // The agent had begun by itself before the message came, which stands where it was heard.
      if (delivered && delivered.clientMessageId === this.get(sessionId).opening?.clientMessageId) {
        this.patch(sessionId, { opening: null })
      }
    }
    const { turn } = this.get(sessionId)
    if (turn) {
      const next = followTurn(turn, event, this.#needs.now())
      if (next !== turn) this.patch(sessionId, { turn: next }, { batched: true })
    }
    if (event.type === 'agent_event' && !event.payload.squadAgentId && !event.payload.event.parentAgentId) {
      this.#followAgent(sessionId, event.payload.event)
    }
  }

  /** What waited behind a failed turn is answered before the message that was just sent, and for which a turn is open. */
  #openTurnWith(sessionId: string, message: OpeningPrompt): void {
    const { turn, opening } = this.get(sessionId)
    if (!turn) this.beginTurn(sessionId, message)
    else if (turn.blocks.length === 0 && opening?.clientMessageId !== message.clientMessageId) {
      this.patch(sessionId, { opening: message })
    }
  }

  /** A turn that began elsewhere: its opening message is only in the transcript. */
  #openTurn(sessionId: string): void {
    if (this.get(sessionId).turn) return
    this.beginTurn(sessionId)
    this.patch(sessionId, { revision: this.get(sessionId).revision + 1 })
  }

  #followAgent(sessionId: string, event: SessionStreamEvent): void {
    const { activity, turn } = this.get(sessionId)
    const isAnswering = event.type === 'content_start' || event.type === 'tool_call_begun'
    // Whatever arrives is what the provider was asked for again.
    if (isAnswering && this.get(sessionId).retrying) this.patch(sessionId, { retrying: null })
    if (event.type === 'tool_call_begun') {
      this.patch(sessionId, { activity: { toolName: event.toolName, detail: event.path } })
    } else if (event.type === 'content_start' && event.contentType === 'tool') {
      this.patch(sessionId, { activity: describeActivity(event) })
    } else if (event.type === 'content_end' && event.contentType === 'tool') {
      this.patch(sessionId, { activity: findActivity(turn) })
    } else if (event.type === 'notice' && event.metadata?.kind === 'provider_retry') {
      const { attempt, maxAttempts, delayMs } = event.metadata
      const at = this.#needs.now() + Number(delayMs)
      this.patch(sessionId, { retrying: { attempt: Number(attempt) + 1, maxAttempts: Number(maxAttempts), at } })
    } else if (event.type === 'notice' && String(event.metadata?.kind).startsWith('compaction-')) {
      this.patch(sessionId, { compacting: event.metadata?.kind === 'compaction-started' })
    } else if (event.type === 'usage' && event.contextTokens !== undefined) {
      this.patch(sessionId, { contextTokens: event.contextTokens }, { batched: true })
    } else if (event.type === 'error') {
      if (!event.recoverable) this.patch(sessionId, { busy: false, turnError: event.error })
    } else if (event.type === 'content_start' && activity) {
      this.patch(sessionId, { activity: null })
    }
  }
}

/** Nothing that a person said is absent until the transcript has it. */
function withOpening(turn: LiveTurn, opening: OpeningPrompt | null): LiveTurn {
  if (!opening) return turn
  const { clientMessageId: id, ...message } = opening
  return { ...turn, blocks: [{ kind: 'user', id, ...message }, ...turn.blocks] }
}

function findActivity(turn: LiveTurn | null | undefined): RunRecord['activity'] {
  const running = turn?.blocks.findLast((block) => block.kind === 'tool' && block.state === 'running')
  return running?.kind === 'tool' ? describeActivity(running) : null
}

function describeActivity({ toolName, input }: { toolName: string; input: unknown }): RunRecord['activity'] {
  const path = isRecord(input) ? input.path : undefined
  return { toolName, detail: typeof path === 'string' ? path : undefined }
}

function withItem<Item>(items: readonly Item[], item: Item, idOf: (item: Item) => string): Item[] {
  return [...items.filter((other) => idOf(other) !== idOf(item)), item]
}

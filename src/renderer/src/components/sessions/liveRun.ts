import type { EventEnvelope } from '@loomdesk/ipc'
import type { SessionSnapshot, SessionSummary } from '@loomdesk/ipc/areas/session'
import { Store } from '../../store/index.ts'
import { beginTurn, endTurn, findActivity, followRun, withNewTranscript, withoutCard } from './followRun.ts'
import { emptyRunDiagnostics, observeRunDiagnostic, type RunDiagnostics, type RunEvent } from './runDiagnostics.ts'
import { IDLE_RUN, isActive, isWaitingHumanInteraction, type OpeningPrompt, type RunRecord } from './runRecord.ts'

interface LiveRunNeeds {
  now(): number
  /** Runs the work when the next picture is drawn. */
  withNextPicture(work: () => void): void
}

/** A snapshot on its way from the main process. */
interface Reading {
  /** What has happened since it was asked for. */
  events: EventEnvelope[]
  /** A message was on its way meanwhile, of which the answer may know nothing. */
  hasSent: boolean
}

/** The work of one session, as events and snapshots of the main process tell it and as messages begin it here. */
export class LiveRun {
  readonly #needs: LiveRunNeeds
  readonly #state = new Store(IDLE_RUN)
  readonly getState = this.#state.getState
  readonly subscribe = this.#state.subscribe
  /** Listeners hear of the newest pieces of an answer with the next picture. */
  #hasUntoldPieces = false
  #isWatched = false
  #messagesUnderWay = 0
  #lastEventNumber = 0
  #reading: Reading | null = null
  #diagnostics = emptyRunDiagnostics

  constructor(needs: LiveRunNeeds) {
    this.#needs = needs
  }

  receive(event: EventEnvelope): void {
    this.#reading?.events.push(event)
    const { eventNumber } = event
    if (eventNumber !== undefined) {
      if (eventNumber <= this.#lastEventNumber) {
        this.#observe({ type: 'duplicate' })
        return
      }
      this.#lastEventNumber = eventNumber
    }
    const tool = findTool(this.getState(), event)
    if (tool) this.#observe(tool)
    this.#set(followRun(this.getState(), event, this.#needs.now()))
  }

  /** Opens a turn at once for a message to an idle session. A refused message closes it again and leaves no trace. */
  async whileSending<Answer>(message: OpeningPrompt, send: () => Promise<Answer>): Promise<Answer> {
    const before = this.getState()
    this.#set(beginTurn(before, this.#needs.now(), message))
    const { turn } = this.getState()
    this.#messagesUnderWay++
    if (this.#reading) this.#reading.hasSent = true
    try {
      return await send()
    } catch (error) {
      const run = this.getState()
      const isUntouched =
        run.opening === message && run.turn?.startedAt === turn?.startedAt && run.turn?.blocks.length === 0
      if (isUntouched) this.#set({ ...run, busy: before.busy, turn: null, opening: null })
      throw error
    } finally {
      this.#messagesUnderWay--
    }
  }

  /** Takes the card of an approval or a question away. */
  answered(id: string): void {
    this.#set(withoutCard(this.getState(), id))
  }

  /** Keeps finished turns until their transcript is shown, for as long as it is. Answers a function that ends it. */
  watch(): () => void {
    this.#isWatched = true
    return () => {
      this.#isWatched = false
      this.#set(this.getState())
    }
  }

  /**
   * Takes the session over as the main process knows it, with all that happens while it is read. `show` gets the snapshot
   * before any listener hears of the change, so that transcript and live turn change in one picture. The answer to an earlier
   * call that comes later is dropped.
   */
  async takeOver(read: () => Promise<SessionSnapshot>, show: (snapshot: SessionSnapshot) => void): Promise<void> {
    const reading: Reading = { events: [], hasSent: this.#messagesUnderWay > 0 }
    this.#reading = reading
    const shownTurns = this.getState().endedTurns.length
    let snapshot: SessionSnapshot
    try {
      snapshot = await read()
      if (this.#reading !== reading) return
    } finally {
      if (this.#reading === reading) this.#reading = null
    }
    const { notices, active } = snapshot
    const run = this.getState()
    show(snapshot)
    const isNewerHere = run.turn !== null || this.#lastEventNumber > active.eventNumber
    if (reading.hasSent && !active.turn && isNewerHere) {
      // The snapshot is older than the sent message. Everything since then has arrived as events.
      this.#set({ ...run, endedTurns: run.endedTurns.slice(shownTurns), backgroundJobNotices: notices })
      return
    }
    this.#lastEventNumber = active.eventNumber
    this.#set({
      ...run,
      endedTurns: [],
      backgroundJobNotices: notices,
      approvals: active.approvals,
      questions: active.questions,
      // The turn of the snapshot includes the time that it has waited so far.
      pausedAt: null,
      queued: active.queue,
      busy: active.turn !== undefined || isActive(active.state),
      turn: active.turn ?? null,
      opening: active.turn && run.turn ? run.opening : null,
      activity: findActivity(active.turn),
      compacting: active.compacting,
      turnError: findTurnError(run, active),
    })
    for (const event of reading.events) {
      if ((event.eventNumber ?? Infinity) > active.eventNumber) this.receive(event)
    }
  }

  /** Ends a turn that the main process's list shows finished, in case its last event was lost. */
  reconcile({ state, updatedAt }: Pick<SessionSummary, 'state' | 'updatedAt'>): void {
    const run = this.getState()
    if (isActive(state) || this.#messagesUnderWay > 0 || !run.busy) return
    if (run.turn && updatedAt < run.turn.startedAt) return
    this.#observe({ type: 'reconciliation-failure' })
    this.#set(endTurn(run, updatedAt))
  }

  /** Lets an open chat read the session again, when events may have been missed. */
  resync(): void {
    // A main process that was started anew counts from the beginning.
    this.#lastEventNumber = 0
    this.#set(withNewTranscript(this.getState()))
  }

  /** What was measured of the last turn. */
  getDiagnostics(): RunDiagnostics {
    return this.#diagnostics
  }

  #observe(event: RunEvent): void {
    this.#diagnostics = observeRunDiagnostic(this.#diagnostics, event, this.#needs.now())
  }

  #observeTurn(before: RunRecord, run: RunRecord): void {
    if (run.turn && !before.turn) {
      const { duplicateEvents, orphanTools, reconciliationFailures } = this.#diagnostics
      this.#diagnostics = { duplicateEvents, orphanTools, reconciliationFailures }
      this.#observe({ type: 'start' })
      this.#needs.withNextPicture(() => this.#observe({ type: 'paint' }))
    }
    if (run.opening && !before.opening) this.#observe({ type: 'prompt' })
    if (before.turn && !run.turn) this.#observe({ type: 'close' })
  }

  #set(next: RunRecord): void {
    const before = this.getState()
    const run = measurePause(next, this.#needs.now())
    if (!this.#isWatched && run.endedTurns.length > 0) run.endedTurns = []
    const changed = (Object.keys(run) as (keyof RunRecord)[]).filter((field) => run[field] !== before[field])
    if (changed.length === 0) return
    const isPiece = changed.every((field) => field === 'turn' || field === 'contextTokens')
    this.#observeTurn(before, run)
    if (isPiece) this.#observe({ type: 'delta' })
    this.#state.set(run, (tellAll) => {
      const tell = () => {
        this.#observe({ type: 'render' })
        tellAll()
      }
      if (!isPiece) {
        this.#hasUntoldPieces = false
        tell()
      } else if (!this.#hasUntoldPieces) {
        this.#hasUntoldPieces = true
        this.#needs.withNextPicture(() => {
          if (!this.#hasUntoldPieces) return
          this.#hasUntoldPieces = false
          tell()
        })
      }
    })
  }
}

/** The tool that an event tells of, unless it is one that is already known. */
function findTool({ turn }: RunRecord, { kind, payload }: EventEnvelope): RunEvent | undefined {
  if (kind !== 'session-event' || payload.type !== 'agent_event') return undefined
  const { event } = payload.payload
  if ((event.type !== 'content_start' && event.type !== 'content_end') || event.contentType !== 'tool') return undefined
  const { toolCallId, toolName } = event
  if (turn?.blocks.some((block) => block.kind === 'tool' && block.id === toolCallId)) return undefined
  return { type: 'tool', toolName, isOrphan: event.type === 'content_end' }
}

/** The time in which a turn waits for a person is no work. */
function measurePause(run: RunRecord, now: number): RunRecord {
  const { turn, pausedAt } = run
  if (isWaitingHumanInteraction(run)) return { ...run, pausedAt: pausedAt ?? (turn && now) }
  if (pausedAt === null) return { ...run }
  const waitedMs = (turn?.waitedMs ?? 0) + Math.max(0, now - pausedAt)
  return { ...run, pausedAt: null, turn: turn && { ...turn, waitedMs } }
}

/** The window that saw the turn fail, with all that is known of the reason, may have been another one. */
function findTurnError({ turnError }: RunRecord, { state, recovery }: SessionSnapshot['active']) {
  if (state !== 'error') return null
  return turnError ?? (recovery?.message ? { message: recovery.message } : null)
}

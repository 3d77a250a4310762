import { formatError } from '@loomdesk/engine-shared/browser'
import type { ApprovalAnswer } from '@loomdesk/ipc/areas/approval'
import type { SessionSnapshot } from '@loomdesk/ipc/areas/session'
import type { invoke as invokeChannel } from '../../ipc/index.ts'
import { Store } from '../../store/index.ts'
import { isActive, type LiveRunsStore, type RunRecord } from '../sessions/index.ts'
import { stabilizeLine, groupTimelineActivity } from './activity.ts'
import type { ChatEvent } from './chatEvent.ts'
import { projectRun, withCompactions, withNotices, withTurnStamps } from './timeline.ts'
import { normalizeTranscript } from './transcript.ts'
import { wasAnswered } from './wasAnswered.ts'

interface SessionChatNeeds {
  sessionId: string
  invoke: typeof invokeChannel
  liveRuns: LiveRunsStore
}

export interface SessionChat {
  /** The whole conversation, row by row. */
  events: readonly ChatEvent[]
  /** The same as it is shown, with the agent's work folded. Rows that did not change keep their identity. */
  timeline: readonly ChatEvent[]
  run: RunRecord
  /** The conversation has been read. */
  hydrated: boolean
  /** The folder that the agent works in is no longer there. */
  isFolderGone: boolean
  /** Why it could not be read. The rows are then those of the last reading. */
  readError: string | null
}

/** The conversation of one session. It is read when somebody begins to listen, and again whenever its run says so. */
export class SessionChatStore {
  readonly #needs: SessionChatNeeds
  readonly #state: Store<SessionChat>
  readonly getState: () => SessionChat
  readonly subscribe: Store<SessionChat>['subscribe']
  #isReading = false
  #hasListeners = false
  #nextLook: ReturnType<typeof setTimeout> | undefined
  #readRevision = -1
  /** The running turn had begun when the conversation was read, but its message was not stored yet. */
  #lacksOpening = false

  #stored: ChatEvent[] = []
  /** The rows before the last stored prompt, which no event of a run can change, and those from there on. */
  #settledTimeline: ChatEvent[] = []
  #lastRows: ChatEvent[] = []
  #lastPromptAt = 0
  readonly #settledRows = new Map<string, ChatEvent>()
  readonly #changingRows = new Map<string, ChatEvent>()
  #knownMessages: ReadonlySet<string | undefined> = new Set()
  #firstRows = new Map<string, string>()

  constructor(needs: SessionChatNeeds) {
    this.#needs = needs
    const run = needs.liveRuns.storeOf(needs.sessionId)
    const state = {
      events: [],
      timeline: [],
      run: run.getState(),
      hydrated: false,
      isFolderGone: false,
      readError: null,
    }
    this.#state = new Store<SessionChat>(state, () => {
      const stops = [run.subscribe(() => this.#followRun()), needs.liveRuns.watch(needs.sessionId)]
      this.#hasListeners = true
      void this.reload()
      return () => {
        this.#hasListeners = false
        for (const stop of stops) stop()
        clearTimeout(this.#nextLook)
      }
    })
    this.getState = this.#state.getState
    this.subscribe = this.#state.subscribe
  }

  /** Reads the conversation again. What is on screen stays until the answer is there. */
  readonly reload = async (): Promise<void> => {
    if (this.#isReading) return
    this.#isReading = true
    const { invoke, liveRuns, sessionId } = this.#needs
    try {
      do {
        this.#readRevision = liveRuns.get(sessionId).revision
        await liveRuns.hydrate(
          sessionId,
          () => invoke('session:snapshot', { sessionId }),
          (snapshot) => this.#takeSnapshot(snapshot),
        )
      } while (liveRuns.get(sessionId).revision !== this.#readRevision)
    } catch (error) {
      this.#update({ readError: formatError(error) })
    } finally {
      this.#isReading = false
    }
    const { busy, turn, opening } = liveRuns.get(sessionId)
    clearTimeout(this.#nextLook)
    if (!this.#hasListeners) return
    // Nothing tells when another process has stored more of its turn, or this one the message that somebody else has sent.
    if (busy && !turn) this.#nextLook = setTimeout(() => void this.reload(), 2000)
    else if (turn && !opening && this.#lacksOpening) this.#nextLook = setTimeout(() => void this.reload(), 300)
  }

  /** Asks the model again after a failed turn. */
  readonly retry = async (withoutImages: boolean): Promise<void> => {
    const { invoke, sessionId } = this.#needs
    await invoke('session:retry', { sessionId, withoutImages })
  }

  /** Removes the oldest messages until the conversation fits its model again. */
  readonly prune = async (): Promise<void> => {
    const { invoke, sessionId } = this.#needs
    await invoke('session:pruneHistory', { sessionId })
  }

  /** Takes a message out of the queue, and answers it unless the agent had it already. */
  readonly removeQueued = async (promptId: string, expectedPrompt: string) => {
    const { invoke, sessionId } = this.#needs
    return (await invoke('session:queueDelete', { sessionId, promptId, expectedPrompt })).removed
  }

  readonly reorderQueue = async (order: string[]): Promise<void> => {
    const { invoke, sessionId } = this.#needs
    const expectedOrder = this.getState().run.queued.map(({ id }) => id)
    await invoke('session:queueReorder', { sessionId, expectedOrder, order })
  }

  /** Gives the messages that wait in a session at rest to its agent. */
  readonly sendQueued = async (): Promise<void> => {
    const { invoke, sessionId } = this.#needs
    await invoke('session:queueSend', { sessionId })
  }

  readonly resolveApproval = async (answer: Omit<ApprovalAnswer, 'sessionId'>): Promise<void> => {
    const { invoke, sessionId } = this.#needs
    await this.#answer(answer.approvalId, () => invoke('approval:resolve', { ...answer, sessionId }))
  }

  readonly resolveQuestion = async (questionId: string, answer: string): Promise<void> => {
    const { invoke, sessionId } = this.#needs
    await this.#answer(questionId, () => invoke('question:resolve', { questionId, answer, sessionId }))
  }

  /** The place in `events` of the first row that a stored message has. */
  readonly eventIndexForMessageId = (messageId: string): number => {
    const rowId = this.#firstRows.get(messageId)
    return rowId === undefined ? -1 : this.getState().events.findIndex(({ id }) => id === rowId)
  }

  /** The card goes once the answer has arrived, or when somebody else was faster. */
  async #answer(id: string, resolve: () => Promise<void>): Promise<void> {
    try {
      await resolve()
    } catch (error) {
      if (!wasAnswered(error)) throw error
    }
    this.#needs.liveRuns.answered(this.#needs.sessionId, id)
  }

  #takeSnapshot({ isFolderGone, messages, turns, notices, compactions, active }: SessionSnapshot): void {
    const stored = active.turn ? messages.slice(0, active.turn.answerStart) : messages
    this.#lacksOpening =
      active.turn !== undefined && stored.length === messages.length && stored.at(-1)?.role !== 'user'
    // Another process runs the turn, and has stored what there is of it.
    const isElsewhere = !active.turn && isActive(active.state)
    const projection = normalizeTranscript(stored, isElsewhere ? { activeSourceIndex: stored.length - 1 } : {})
    // The running turn tells of its own.
    const ended = compactions.filter(({ createdAt }) => createdAt < (active.turn?.startedAt ?? Infinity))
    const times = new Map(projection.rows.map((row, index) => [row, stored[projection.sourceIndex[index] ?? 0]?.ts]))
    this.#stored = withCompactions(withTurnStamps(projection, turns), ended, (row) => times.get(row) ?? 0)
    this.#knownMessages = new Set(this.#stored.map((row) => (row.kind === 'user' ? row.clientMessageId : undefined)))
    this.#firstRows = new Map()
    for (const [index, { id }] of projection.rows.entries()) {
      const messageId = stored[projection.sourceIndex[index] ?? 0]?.id
      if (messageId && !this.#firstRows.has(messageId)) this.#firstRows.set(messageId, id)
    }

    // A prompt closes all work before it, so both sides of the last one are folded by themselves.
    const lastPrompt = Math.max(
      0,
      this.#stored.findLastIndex(({ kind }) => kind === 'user'),
    )
    const opening = this.#stored[lastPrompt]
    this.#lastPromptAt = (opening?.kind === 'user' && opening.sentAt) || 0
    const earlier = notices.filter(({ at }) => at < this.#lastPromptAt)
    const settled = withNotices(this.#stored.slice(0, lastPrompt + 1), earlier)
    // The prompt itself, which the notices before it may explain.
    this.#lastRows = [...settled.splice(-1), ...this.#stored.slice(lastPrompt + 1)]
    this.#settledTimeline = stabilizeLine(this.#settledRows, groupTimelineActivity(settled, false))
    // Its listeners are told together with those of the run.
    this.#state.set({ ...this.getState(), hydrated: true, isFolderGone, readError: null }, () => {})
  }

  #followRun(): void {
    const run = this.#needs.liveRuns.get(this.#needs.sessionId)
    // The transcript tells of the failure as well, once it is read.
    const isToldOfFailure = this.#stored.findLast(isOfTurn)?.kind === 'error'
    const live = projectRun(isToldOfFailure ? { ...run, turnError: null } : run, this.#knownMessages)
    const notices = run.backgroundJobNotices.filter(({ at }) => at >= this.#lastPromptAt)
    const changing = groupTimelineActivity(withNotices([...this.#lastRows, ...live], notices), run.busy)
    const end = changing.findLastIndex(isOfTurn)
    const last = changing[end]
    if (last?.kind === 'error' && !run.turn) changing[end] = { ...last, isLast: true }
    this.#update({
      run,
      events: [...this.#stored, ...live],
      timeline: [...this.#settledTimeline, ...stabilizeLine(this.#changingRows, changing)],
    })
    if (run.revision !== this.#readRevision) void this.reload()
  }

  #update(change: Partial<SessionChat>): void {
    this.#state.set({ ...this.getState(), ...change })
  }
}

/** A turn that failed can still be tried again when its conversation has been summed up since, or has got news. */
function isOfTurn({ kind }: ChatEvent): boolean {
  return kind !== 'compaction-boundary' && kind !== 'compaction-failed' && kind !== 'notice'
}

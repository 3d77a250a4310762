import { formatError } from '@loomdesk/engine-shared/browser'
import type { ApprovalAnswer } from '@loomdesk/ipc/areas/approval'
import type { SessionSnapshot } from '@loomdesk/ipc/areas/session'
import type { invoke as invokeChannel } from '../../ipc/index.ts'
import { joinStops, Store } from '../../store/index.ts'
import type { LiveRun, RunRecord } from '../sessions/index.ts'
import { wasAnswered } from '../ui/wasAnswered.ts'
import { stabilizeLine, groupTimelineActivity } from './activity.ts'
import type { ChatEvent } from './chatEvent.ts'
import { arrangeSnapshot, NOTHING_STORED, projectRun, withNotices } from './timeline.ts'

interface SessionChatNeeds {
  sessionId: string
  invoke: typeof invokeChannel
  run: LiveRun
}

export interface SessionChat {
  /** The whole conversation, row by row. */
  events: readonly ChatEvent[]
  /** The events as they are shown, with the agent's work folded. Rows that did not change keep their identity. */
  timeline: readonly ChatEvent[]
  run: RunRecord
  /** The conversation has been read. */
  hydrated: boolean
  /** The folder that the agent works in is no longer there. */
  isFolderGone: boolean
  /** Where earlier parts of the conversation are that were damaged. */
  damagedPaths: readonly string[]
  /** Why it could not be read. The rows are then those of the last reading. */
  readError: string | null
}

/** The conversation of one session. It is read when somebody begins to listen, and again whenever its run says so. */
export class SessionChatStore {
  readonly #needs: SessionChatNeeds
  readonly #state: Store<SessionChat>
  readonly getState: () => SessionChat
  readonly subscribe: Store<SessionChat>['subscribe']
  #hasListeners = false
  #reading: Promise<void> | undefined
  /** The answer on its way is older than a change. */
  #isOutdated = false
  #readRevision = -1
  #nextLook: ReturnType<typeof setTimeout> | undefined

  #stored = NOTHING_STORED
  #settledTimeline: readonly ChatEvent[] = []
  readonly #settledRows = new Map<string, ChatEvent>()
  readonly #changingRows = new Map<string, ChatEvent>()

  constructor(needs: SessionChatNeeds) {
    this.#needs = needs
    const { run } = needs
    const state = {
      events: [],
      timeline: [],
      run: run.getState(),
      hydrated: false,
      isFolderGone: false,
      damagedPaths: [],
      readError: null,
    }
    this.#state = new Store<SessionChat>(state, () => {
      const stop = joinStops([run.subscribe(() => this.#followRun()), run.watch()])
      this.#hasListeners = true
      void this.reload()
      return () => {
        this.#hasListeners = false
        stop()
        clearTimeout(this.#nextLook)
      }
    })
    this.getState = this.#state.getState
    this.subscribe = this.#state.subscribe
  }

  /** Reads the conversation again. What is on screen stays until the answer is there. */
  readonly reload = (): Promise<void> => {
    this.#isOutdated = true
    this.#reading ??= this.#read().finally(() => (this.#reading = undefined))
    return this.#reading
  }

  readonly resolveApproval = async (answer: Omit<ApprovalAnswer, 'sessionId'>): Promise<void> => {
    const { invoke, sessionId } = this.#needs
    await this.#answer(answer.approvalId, () => invoke('approval:resolve', { ...answer, sessionId }))
  }

  readonly resolveQuestion = async (questionId: string, answer: string): Promise<void> => {
    const { invoke, sessionId } = this.#needs
    await this.#answer(questionId, () => invoke('question:resolve', { questionId, answer, sessionId }))
  }

  /** The card goes once the answer has arrived, or when somebody else was faster. */
  async #answer(id: string, resolve: () => Promise<void>): Promise<void> {
    try {
      await resolve()
    } catch (error) {
      if (!wasAnswered(error)) throw error
    }
    this.#needs.run.answered(id)
  }

  async #read(): Promise<void> {
    const { invoke, run, sessionId } = this.#needs
    try {
      while (this.#isOutdated) {
        this.#isOutdated = false
        this.#readRevision = run.getState().revision
        await run.takeOver(
          () => invoke('session:snapshot', { sessionId }),
          (snapshot) => this.#takeSnapshot(snapshot),
        )
      }
    } catch (error) {
      this.#update({ readError: formatError(error) })
    }
    if (this.#hasListeners) this.#planNextLook()
  }

  /** Nothing tells when another process has stored more of its turn, or this one the message that somebody else has sent. */
  #planNextLook(): void {
    const { busy, turn, opening } = this.#needs.run.getState()
    clearTimeout(this.#nextLook)
    if (busy && !turn) this.#nextLook = setTimeout(() => void this.reload(), 2000)
    else if (turn && !opening && this.#stored.lacksOpening) this.#nextLook = setTimeout(() => void this.reload(), 300)
  }

  #takeSnapshot(snapshot: SessionSnapshot): void {
    this.#stored = arrangeSnapshot(snapshot)
    this.#settledTimeline = stabilizeLine(this.#settledRows, groupTimelineActivity(this.#stored.settled, false))
    const { isFolderGone, damagedPaths = [] } = snapshot
    // No listener is called here: they hear of this with the change of the run that follows.
    this.#state.set({ ...this.getState(), hydrated: true, isFolderGone, damagedPaths, readError: null }, () => {})
  }

  #followRun(): void {
    const run = this.#needs.run.getState()
    const { rows, recent, lastPromptAt, knownMessages } = this.#stored
    // The transcript tells of the failure as well, once it is read.
    const isToldOfFailure = rows.findLast(isOfTurn)?.kind === 'error'
    const live = projectRun(isToldOfFailure ? { ...run, turnError: null } : run, knownMessages)
    const notices = run.backgroundJobNotices.filter(({ at }) => at >= lastPromptAt)
    const changing = groupTimelineActivity(withNotices([...recent, ...live], notices), run.busy)
    const end = changing.findLastIndex(isOfTurn)
    const last = changing[end]
    if (last?.kind === 'error' && !run.turn) changing[end] = { ...last, isLast: true }
    this.#update({
      run,
      events: [...rows, ...live],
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

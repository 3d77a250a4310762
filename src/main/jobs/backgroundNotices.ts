import { AsyncLocalStorage } from 'node:async_hooks'
import type { ApplicationPrompt } from '@loomdesk/engine-core/host'
import { type CompletionEvent, DiscardBackgroundJobCompletionError } from '@loomdesk/engine-core/jobs'
import { LONGEST_DELAY_MS, type ProviderMessage } from '@loomdesk/engine-shared'
import type { TurnStamp } from '@loomdesk/ipc/areas/session'
import type { ServiceBase } from '../service/index.ts'
import {
  type BackgroundNotice,
  hasReachedSpendLimit,
  isActive,
  type SessionManager,
  type SessionModule,
  type SessionNote,
} from '../sessions/index.ts'

interface Needs extends Pick<ServiceBase, 'broadcast' | 'log' | 'onEvent'> {
  sessions: Pick<SessionManager, 'delivery' | 'engine' | 'settings' | 'startup' | 'store'>
}

/** What an agent hears of work in the background. The payload is one line. */
export type BackgroundNews = Omit<CompletionEvent, 'jobId' | 'status'>

/** The wait after a turn that has failed. Each further one is twice as long, for every turn is paid. */
const FIRST_RETRY_MS = 1_000

/** After so many turns that a model has refused in a row, the next one waits for the person. */
const MAX_REFUSALS = 5

/**
 * How many delivered events are remembered. Only a process that was killed delivers something twice, and then at once.
 */
const KNOWN_EVENTS = 256

/** How many characters of news one message brings. A night's work would not fit into any model. */
const MAX_NEWS = 24_000

/** The characters of news for each token that a model reads. With more, a summary may cut them before the agent has read them. */
const NEWS_SHARE = 1 / 8

/** For a conversation that holds the news already. */
const WAS_CUT = 'The application was closed before you had finished. Go on.'

const continuation: ApplicationPrompt = { prompt: '', label: 'jobs.agentWentOn' }

/**
 * Tells agents what has become of the work that they left running: with the next message, or with a turn of its own. The
 * session's record keeps the news until a turn with it has come to its end.
 */
export class BackgroundNotices {
  readonly sessionModule = {
    // What has ended in the background comes before the next task of a plan.
    turnOrder: 1,
    readNotes: (sessionId: string) => this.#readNotes(sessionId),
    onTurnAtRest: (sessionId: string, turn: TurnStamp) => this.#followTurnEnd(sessionId, turn),
    onTurnRefused: (sessionId: string) => this.#tryLater(sessionId),
    dispose: () => this.#dispose(),
  } satisfies SessionModule
  readonly #needs: Needs
  readonly #retries = new Map<string, Retry>()
  /** News comes in the middle of other work with the session. A turn begun as a part of that would overtake what waits. */
  readonly #runApart = AsyncLocalStorage.snapshot()
  #leave: (() => void) | undefined

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Goes on where the last run of the application has ended. */
  async start(): Promise<void> {
    const { sessions, onEvent } = this.#needs
    await sessions.startup.waitUntilReady()
    this.#leave ??= onEvent((event) => {
      // No turn has begun or ended: the person has changed the session, whose agent may only have been planning until now.
      const isChange = event.kind === 'session-state' && event.payload.previous === event.payload.state
      if (isChange) void this.#wake(event.sessionId)
    })
    for (const { id } of sessions.store.records()) void this.#wake(id, true)
  }

  /** Takes the news over. It is safe on the disk when this returns. */
  receive({ eventId, sessionId, payload, deliveryMode, createdAt }: BackgroundNews): void {
    const { sessions, broadcast } = this.#needs
    sessions.store.refreshSessionsFromDisk()
    const record = sessions.store.rawRecord(sessionId)
    if (!record) {
      const message = `session ${sessionId} no longer exists; discarding background job completion ${eventId}`
      throw new DiscardBackgroundJobCompletionError(message)
    }
    const { pendingBackgroundCompletions: held = [], deliveredBackgroundJobEvents: delivered = [] } = record
    if (delivered.includes(eventId) || held.some((notice) => notice.eventId === eventId)) return
    if (deliveryMode === 'notify') this.#settle(sessionId, [eventId])
    else this.#change(sessionId, (notices) => [...notices, { eventId, payload, deliveryMode }])
    const line = { source: 'background-job', eventId, at: createdAt, message: payload } as const
    broadcast({ kind: 'log', sessionId, payload: line })
    void this.#wake(sessionId)
  }

  /** The conversation holds the news, be it as a note or as the result of a tool. */
  markSent(sessionId: string, eventIds: readonly string[]): void {
    this.#change(sessionId, (notices) =>
      notices.map((notice) => (eventIds.includes(notice.eventId) ? { ...notice, isSent: true } : notice)),
    )
  }

  async #readNotes(sessionId: string): Promise<SessionNote | undefined> {
    const { settings, store } = this.#needs.sessions
    const { pendingBackgroundCompletions = [], backgroundCompletionsPaused } = store.requireRecord(sessionId)
    // Only a person begins a turn while the agent may not.
    if (backgroundCompletionsPaused) store.update(sessionId, () => ({ backgroundCompletionsPaused: undefined }))
    const unsent = pendingBackgroundCompletions.filter(({ isSent }) => !isSent)
    const unheard = unsent.length > 0 ? await this.#leaveOutHeard(sessionId, unsent) : []
    if (unheard.length === 0) return undefined
    const room = Math.min(MAX_NEWS, (settings.getContextWindow(sessionId) ?? Infinity) * NEWS_SHARE)
    const { text, notices } = writeNews(unheard, room)
    return {
      text,
      form: 'backgroundResults',
      confirm: () => this.markSent(sessionId, notices.map(getEventId)),
    }
  }

  /** A kill or a full disk may have kept us from noting that the conversation holds the news. */
  async #leaveOutHeard(sessionId: string, notices: readonly BackgroundNotice[]): Promise<readonly BackgroundNotice[]> {
    const messages = await this.#needs.sessions.engine.engine.readMessages(sessionId)
    const { heard = [], unheard = [] } = Object.groupBy(notices, (notice) =>
      [notice.payload, shortenNews(notice)].some((news) => messages.some((message) => holdsText(message, news)))
        ? 'heard'
        : 'unheard',
    )
    if (heard.length > 0) this.markSent(sessionId, heard.map(getEventId))
    return unheard
  }

  #followTurnEnd(sessionId: string, { end, failure }: TurnStamp): ApplicationPrompt | undefined {
    if (end === 'failed') {
      if (this.#listDue(sessionId).length === 0) return undefined
      // Busy servers and lost connections recover, so they do not count as refusals.
      const isRefusal = failure?.kind !== 'busy' && failure?.kind !== 'connection'
      const refusals = (this.#retries.get(sessionId)?.refusals ?? 0) + Number(isRefusal)
      if (refusals < MAX_REFUSALS) this.#tryLater(sessionId, refusals)
      else this.#leaveToPerson(sessionId, refusals)
      return undefined
    }
    clearTimeout(this.#retries.get(sessionId)?.timer)
    this.#retries.delete(sessionId)
    const { store } = this.#needs.sessions
    const { pendingBackgroundCompletions: notices = [] } = store.requireRecord(sessionId)
    const heard = notices.filter(({ isSent }) => isSent)
    if (heard.length > 0) this.#settle(sessionId, heard.map(getEventId))
    if (end === 'stopped') {
      // After a person's stop, finished jobs start no turns.
      store.update(sessionId, () => ({ backgroundCompletionsPaused: true }))
    }
    return this.#listDue(sessionId).length > 0 ? continuation : undefined
  }

  /** Gives the agent a turn with the news, if it may have one. `wasCut` says that an earlier turn with them did not end well. */
  #wake(sessionId: string, wasCut = false): Promise<void> {
    return this.#runApart(() => this.#startTurn(sessionId, wasCut))
  }

  async #startTurn(sessionId: string, wasCut: boolean): Promise<void> {
    const { delivery, store } = this.#needs.sessions
    const due = this.#listDue(sessionId)
    const isNew = due.some(({ isSent }) => !isSent)
    if (due.length === 0 || !(isNew || wasCut) || this.#retries.get(sessionId)?.timer) return
    try {
      if (isNew) await delivery.startTurn(sessionId, continuation)
      else if (store.requireRecord(sessionId).state === 'error') await delivery.retry({ sessionId })
      else await delivery.startTurn(sessionId, { ...continuation, prompt: WAS_CUT })
    } catch (error) {
      this.#needs.log.warn({ err: error, sessionId }, 'No se pudo procesar el aviso background')
      this.#tryLater(sessionId)
    }
  }

  #tryLater(sessionId: string, refusals = this.#retries.get(sessionId)?.refusals ?? 0): void {
    const waitMs = this.#retries.get(sessionId)?.waitMs ?? FIRST_RETRY_MS
    const retry: Retry = { waitMs: Math.min(2 * waitMs, LONGEST_DELAY_MS), refusals }
    retry.timer = setTimeout(() => {
      retry.timer = undefined
      void this.#wake(sessionId, true)
    }, waitMs).unref()
    this.#retries.set(sessionId, retry)
  }

  /** The agent hears with the person's next message. Further news is tried once, until a turn succeeds. */
  #leaveToPerson(sessionId: string, refusals: number): void {
    this.#retries.set(sessionId, { waitMs: FIRST_RETRY_MS, refusals })
    this.#change(sessionId, (notices) => notices.map((notice) => ({ ...notice, deliveryMode: 'pending' })))
  }

  /** The news with which the agent may go on by itself at this moment. */
  #listDue(sessionId: string): readonly BackgroundNotice[] {
    const record = this.#needs.sessions.store.rawRecord(sessionId)
    if (!record || isActive(record.state) || record.pendingApproval || hasReachedSpendLimit(record)) return []
    if (record.archived || record.mode === 'plan' || record.backgroundCompletionsPaused) return []
    return record.pendingBackgroundCompletions?.filter(({ deliveryMode }) => deliveryMode === 'auto') ?? []
  }

  #settle(sessionId: string, eventIds: readonly string[]): void {
    this.#needs.sessions.store.update(sessionId, (newest) => {
      const { pendingBackgroundCompletions: held = [], deliveredBackgroundJobEvents: delivered = [] } = newest
      return {
        pendingBackgroundCompletions: held.filter(({ eventId }) => !eventIds.includes(eventId)),
        deliveredBackgroundJobEvents: [...delivered, ...eventIds].slice(-KNOWN_EVENTS),
      }
    })
  }

  #change(sessionId: string, change: (notices: readonly BackgroundNotice[]) => readonly BackgroundNotice[]): void {
    this.#needs.sessions.store.update(sessionId, ({ pendingBackgroundCompletions = [] }) => ({
      pendingBackgroundCompletions: change(pendingBackgroundCompletions),
    }))
  }

  #dispose(): void {
    this.#leave?.()
    for (const { timer } of this.#retries.values()) clearTimeout(timer)
  }
}

interface Retry {
  /** The wait before the next attempt. */
  readonly waitMs: number
  /** How many turns a model has refused since the last one that succeeded. */
  readonly refusals: number
  timer?: NodeJS.Timeout | undefined
}

const getEventId = ({ eventId }: BackgroundNotice) => eventId

/** One line each, the newest whole as far as there is room. The next turn has those for which there is none at all. */
function writeNews(all: readonly BackgroundNotice[], room: number): { text: string; notices: BackgroundNotice[] } {
  const notices: BackgroundNotice[] = []
  let left = room
  for (const notice of all) {
    left -= shortenNews(notice).length
    if (left < 0 && notices.length > 0) break
    notices.push(notice)
  }
  if (all.length === 1) left = Infinity
  const newestFirst = notices.toReversed().map((notice) => {
    const short = shortenNews(notice)
    const more = notice.payload.length - short.length
    if (more > left) return short
    left -= more
    return notice.payload
  })
  return { text: newestFirst.toReversed().join('\n'), notices }
}

/** How it ended and where the work lies. By the id, the agent can read the rest. A monitor has news more than once. */
function shortenNews({ eventId, payload }: BackgroundNotice): string {
  const { jobId, taskId, monitorId, name, agent, status, exitCode, copy } = JSON.parse(payload)
  return JSON.stringify({
    eventId: monitorId && eventId,
    jobId,
    taskId,
    monitorId,
    name,
    agent,
    status,
    exitCode,
    copy,
  })
}

function holdsText({ content }: ProviderMessage, text: string): boolean {
  if (typeof content === 'string') return content.includes(text)
  return content.some((block) => block.type === 'text' && block.text.includes(text))
}

import { stat } from 'node:fs/promises'
import { opensTurn } from '@loomdesk/engine-core/sessions'
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { localizedError } from '@loomdesk/ipc'
import type { QueuedPrompt, SessionSnapshot, SessionSummary } from '@loomdesk/ipc/areas/session'
import type { CompactionStore } from './compactionStore.ts'
import { listQueue } from './promptQueue.ts'
import { measureWait, type RunningTurns } from './runningTurns.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'
import type { Transcripts } from './transcripts.ts'
import type { TurnLog } from './turnLog.ts'
import type { TurnRest } from './turnRest.ts'
import type { WaitingMessages } from './waitingMessages.ts'

interface Needs extends Pick<SessionServices, 'approvals' | 'countEvents' | 'engine' | 'log' | 'modules' | 'now'> {
  store: SessionStore
  transcripts: Transcripts
  turns: RunningTurns
  turnRest: TurnRest
  turnLog: TurnLog
  compactionStore: CompactionStore
  compacting: { isBusy(sessionId: string): boolean }
  waiting: WaitingMessages
}

/** All that an interface needs to show a session. From there on, events are enough. */
export async function readSnapshot(needs: Needs, sessionId: string): Promise<SessionSnapshot> {
  await needs.waiting.restore(sessionId)
  const isFolderGone = await isGone(needs.store.get(sessionId))
  const messages = await readBetweenTurns(needs, sessionId)
  // No waiting from here on, so that no event falls between the parts.
  const session = needs.store.get(sessionId)
  if (!session) throw localizedError(`Unknown session: ${sessionId}`, 'sessionRefusal.unknown')
  const { state, recovery, pendingApproval, archived } = session
  const queue = listQueue(needs, sessionId)
  const requests = needs.approvals.requests.list(sessionId)
  const damagedPaths = needs.transcripts.listDamaged(sessionId)
  const turn = needs.turns.get(sessionId)
  return {
    session,
    isFolderGone,
    ...(damagedPaths.length > 0 && { damagedPaths }),
    messages,
    turns: readIfPossible(needs, sessionId, () => needs.turnLog.read(sessionId)),
    notices: needs.modules
      .flatMap((module) => readIfPossible(needs, sessionId, () => [...(module.listNotices?.(sessionId) ?? [])]))
      .toSorted((one, other) => one.at - other.at),
    compactions: readIfPossible(needs, sessionId, () => needs.compactionStore.list(sessionId)),
    active: {
      state,
      status: remoteStatus(session, queue),
      recovery,
      pendingApproval,
      queued: queue.length,
      queue,
      archived,
      compacting: needs.compacting.isBusy(sessionId),
      approvals: requests.flatMap(({ kind, payload }) => (kind === 'approval-requested' ? [payload] : [])),
      questions: requests.flatMap(({ kind, payload }) => (kind === 'question-asked' ? [payload] : [])),
      ...(turn && {
        turn: {
          ...turn.live,
          waitedMs: measureWait(turn, needs.now()),
          answerStart: findAnswerStart(messages, turn.startedAt),
        },
      }),
      eventNumber: needs.countEvents(),
    },
  }
}

async function isGone(session: Pick<SessionSummary, 'environmentId' | 'workspaceRoot'> | null): Promise<boolean> {
  if (session?.environmentId !== 'local') return false
  try {
    return !(await stat(session.workspaceRoot)).isDirectory()
  } catch (error) {
    return hasErrorCode(error, 'ENOENT', 'ENOTDIR')
  }
}

/** A transcript during whose reading a turn began or ended would not fit what the events tell of that turn. */
export async function readBetweenTurns(
  { transcripts, turns, turnRest }: Pick<Needs, 'transcripts' | 'turnRest' | 'turns'>,
  sessionId: string,
): Promise<ProviderMessage[]> {
  while (true) {
    const changes = turns.countChanges(sessionId)
    const messages = await transcripts.readMessages(sessionId)
    // Interfaces read a session as soon as its turn has ended, and then not again.
    await turnRest.whenStamped(sessionId)
    if (turns.countChanges(sessionId) === changes) return messages
  }
}

/** A conversation can be read without what is told beside it. */
function readIfPossible<T>({ log }: Needs, sessionId: string, read: () => T[]): T[] {
  try {
    return read()
  } catch (error) {
    log.error({ err: error, sessionId }, 'Not all of a session can be shown')
    return []
  }
}

/** The place behind the message that opened the turn. That message may not be in the transcript yet, or be an older one. */
export function findAnswerStart(messages: readonly ProviderMessage[], startedAt: number): number {
  const first = messages.findIndex(
    (message) => (message.role === 'assistant' || opensTurn(message)) && (message.ts ?? 0) >= startedAt,
  )
  if (first === -1) return messages.length
  return messages[first]?.role === 'assistant' ? first : first + 1
}

/** The session in one word. The first that fits counts. */
function remoteStatus(
  { archived, state, pendingApproval }: SessionSummary,
  queue: readonly QueuedPrompt[],
): SessionSnapshot['active']['status'] {
  if (archived) return 'archived'
  if (state === 'interrupted') return 'interrupted'
  if (pendingApproval) return 'waiting_approval'
  if (state === 'running') return 'running'
  return queue.length > 0 ? 'queued' : 'idle'
}

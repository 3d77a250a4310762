import { withAttachmentNames } from '@loomdesk/engine-shared/browser'
import type { SessionNotice } from '@loomdesk/ipc/areas/backgroundJob'
import type { CompactionBoundary, LiveBlock, LiveTurn, SessionSnapshot, TurnStamp } from '@loomdesk/ipc/areas/session'
import { measureWork } from '../../../../shared/liveTurn.ts'
import { formatDuration, formatTokens } from '../../i18n/format.ts'
import { isActive, type OpeningPrompt, type RunRecord } from '../sessions/index.ts'
import type { ApprovalEvent, ChatEvent, ErrorEvent, TurnCutEvent, TurnStampEvent, UserEvent } from './chatEvent.ts'
import { describeToolCall, endCall, firstLine } from './toolCalls.ts'
import { normalizeTranscript, type Projection } from './transcript.ts'

/** A conversation as it was last read, without the turn that runs now. */
export interface StoredConversation {
  rows: readonly ChatEvent[]
  /** What stands before the last prompt, with the notices between it. No event of a run can change it. */
  settled: readonly ChatEvent[]
  /** The last prompt and what follows, still without notices. */
  recent: readonly ChatEvent[]
  lastPromptAt: number
  /** The client ids of the messages that it holds. */
  knownMessages: ReadonlySet<string | undefined>
  /** The turn had begun, but its message was not stored yet. */
  lacksOpening: boolean
}

export const NOTHING_STORED: StoredConversation = {
  rows: [],
  settled: [],
  recent: [],
  lastPromptAt: 0,
  knownMessages: new Set(),
  lacksOpening: false,
}

export function arrangeSnapshot(snapshot: SessionSnapshot): StoredConversation {
  const { messages, turns, notices, compactions, active } = snapshot
  const stored = active.turn ? messages.slice(0, active.turn.answerStart) : messages
  // Another process runs the turn, and has stored what there is of it.
  const isElsewhere = !active.turn && isActive(active.state)
  const projection = normalizeTranscript(stored, isElsewhere ? { activeSourceIndex: stored.length - 1 } : {})
  // The summaries of the running turn are among its own blocks.
  const ended = compactions.filter(({ createdAt }) => createdAt < (active.turn?.startedAt ?? Infinity))
  const times = new Map(projection.rows.map((row, index) => [row, stored[projection.sourceIndex[index] ?? 0]?.ts]))
  const rows = withCompactions(withTurnStamps(projection, turns), ended, (row) => times.get(row) ?? 0)

  // A prompt closes all work before it, so both sides of the last one are folded by themselves.
  const lastPrompt = Math.max(
    0,
    rows.findLastIndex(({ kind }) => kind === 'user'),
  )
  const opening = rows[lastPrompt]
  const lastPromptAt = (opening?.kind === 'user' && opening.sentAt) || 0
  const earlier = notices.filter(({ at }) => at < lastPromptAt)
  // The notices before the prompt may explain it.
  const settled = withNotices(rows.slice(0, lastPrompt + 1), earlier)
  const recent = [...settled.splice(-1), ...rows.slice(lastPrompt + 1)]
  return {
    rows,
    settled,
    recent,
    lastPromptAt,
    knownMessages: new Set(rows.map((row) => (row.kind === 'user' ? row.clientMessageId : undefined))),
    lacksOpening: active.turn !== undefined && stored.length === messages.length && stored.at(-1)?.role !== 'user',
  }
}

/** Puts the stamp of each finished turn behind its last row. Turns that left no row at the end share one. */
function withTurnStamps({ rows, sourceIndex }: Projection, turns: readonly TurnStamp[]): ChatEvent[] {
  const stamped: ChatEvent[] = []
  let taken = 0
  for (const [index, row] of rows.entries()) {
    stamped.push(row)
    const source = sourceIndex[index] ?? 0
    // A turn that was stopped in a tool ends with messages that have no row.
    const next = sourceIndex[index + 1] ?? source + 1
    if (next === source) continue
    const before = taken
    while ((turns[taken]?.messageCount ?? Infinity) <= next) taken += 1
    const turn = turns[taken - 1]
    if (turn && taken > before) stamped.push(stampOf(turn, taken))
  }
  const last = turns.at(-1)
  const isStamped = ['turn-stamp', 'turn-cut', 'error'].includes(stamped.at(-1)?.kind ?? '')
  if (last && taken < turns.length && !isStamped) {
    stamped.push(stampOf(last, turns.length - 1))
  }
  return stamped
}

/** Puts what has ended outside of any turn before the first message that came later, or at the end. */
export function withNotices(rows: readonly ChatEvent[], notices: readonly SessionNotice[]): ChatEvent[] {
  if (notices.length === 0) return [...rows]
  let placed = 0
  const all = rows.flatMap((row) => {
    if (row.kind !== 'user' || row.sentAt === undefined) return [row]
    const { sentAt, label, labelValues } = row
    const earlier = notices.slice(placed).filter(({ at }) => at < sentAt)
    placed += earlier.length
    // The notices say why the application has begun the turn, so its label is left out, unless it has values of its own.
    const isExplained = earlier.length > 0 && label !== undefined && !labelValues
    return [...earlier.map(noticeRow), isExplained ? { ...row, label: '' } : row]
  })
  return [...all, ...notices.slice(placed).map(noticeRow)]
}

function noticeRow({ eventId: id, message: payload }: SessionNotice): ChatEvent {
  return { kind: 'notice', id, payload }
}

/** Puts a line where the conversation was summed up: before the first message that is younger. */
function withCompactions(
  rows: readonly ChatEvent[],
  compactions: readonly CompactionBoundary[],
  timeOf: (row: ChatEvent) => number,
): ChatEvent[] {
  const all: ChatEvent[] = []
  // Only the last summary before the first message counts: it stands for all that was removed.
  const begin = rows[0] && timeOf(rows[0])
  let placed = Math.max(0, compactions.filter(({ createdAt }) => createdAt < (begin ?? 0)).length - 1)
  const placeBefore = (time: number) => {
    for (let next = compactions[placed]; next && next.createdAt < time; next = compactions[placed]) {
      const { id, tokensBefore, tokensAfter } = next
      all.push({ kind: 'compaction-boundary', id, tokensBefore, tokensAfter })
      placed += 1
    }
  }
  for (const row of rows) {
    placeBefore(timeOf(row))
    all.push(row)
  }
  placeBefore(Infinity)
  return all
}

function stampOf(turn: TurnStamp, count: number): TurnStampEvent | TurnCutEvent | ErrorEvent {
  const { end, failure, endedAt, tokensIn, tokensOut } = turn
  const id = `turn-${endedAt}-${count}`
  const tokens = tokensIn + tokensOut
  const facts = {
    endedAt,
    ...describeDuration(measureWork(turn)),
    ...(tokens > 0 && { tokens: formatTokens(tokens) }),
  }
  if (failure) return { kind: 'error', id, failure, turnStamp: facts }
  if (end === 'stopped' || end === 'closed') return { kind: 'turn-cut', id, by: end, ...facts }
  return { kind: 'turn-stamp', id, ...facts }
}

/** Less than half a second would be told as no time at all. */
function describeDuration(durationMs = 0): { duration?: string } {
  return durationMs < 500 ? {} : { duration: formatDuration(durationMs) }
}

/**
 * What a run adds to the rows of the transcript: the turns that it does not hold yet, and what waits for a person.
 * Messages that the transcript has are left out; `known` are their client ids.
 */
export function projectRun(run: RunRecord, known: ReadonlySet<string | undefined>): ChatEvent[] {
  const rows = run.endedTurns.flatMap((turn, index) => projectTurn(turn, index).map(endCall))
  if (run.opening) {
    const { clientMessageId } = run.opening
    rows.push({ ...userRow(clientMessageId, run.opening), ...(run.turn && { sentAt: run.turn.startedAt }) })
  }
  if (run.turn) {
    const blocks = projectTurn(run.turn, run.endedTurns.length)
    // A text stays open until the whole answer is there, also while the model writes a call behind it.
    rows.push(...(run.activity ? blocks.map(endText) : blocks))
  }
  return [
    ...rows.filter((row) => row.kind !== 'user' || !known.has(row.clientMessageId)),
    ...nextApproval(run.approvals),
    ...run.questions.map((question): ChatEvent => ({
      kind: 'question',
      id: `question-${question.questionId}`,
      ...question,
    })),
    ...(run.retrying ? [{ kind: 'retrying', id: 'retrying', ...run.retrying } as const] : []),
    ...projectCompactionFailure(run),
    ...(run.turnError === null ? [] : [{ kind: 'error', id: 'turn-error', failure: run.turnError } as const]),
  ]
}

/** One decision at a time, each with the whole attention. */
export function nextApproval(approvals: RunRecord['approvals']): ApprovalEvent[] {
  return approvals.slice(0, 1).map((request) => {
    const following = approvals.map((approval) => approval.following ?? 0)
    const othersWaiting = following.reduce((sum, count) => sum + count, approvals.length - 1)
    return { kind: 'approval', id: `approval-${request.approvalId}`, ...request, othersWaiting }
  })
}

function projectCompactionFailure({ compactionFailure, turn }: RunRecord): ChatEvent[] {
  if (!compactionFailure) return []
  const { reason, givingUp } = compactionFailure
  return [{ kind: 'compaction-failed', id: 'compaction-failed', reason, canPrune: givingUp && turn === null }]
}

function endText(row: ChatEvent): ChatEvent {
  return row.kind === 'assistant' && row.streaming ? { ...row, streaming: false } : row
}

function projectTurn({ blocks }: LiveTurn, turnIndex: number): ChatEvent[] {
  return blocks.map((block) => {
    const id = `live-${turnIndex}-${block.id}`
    const known = rowsOfBlocks.get(block)
    if (known?.id === id) return known
    const row = projectBlock(id, block)
    rowsOfBlocks.set(block, row)
    return row
  })
}

// Blocks are replaced, never changed, so a row serves until its block is.
const rowsOfBlocks = new WeakMap<LiveBlock, ChatEvent>()

function projectBlock(id: string, block: LiveBlock): ChatEvent {
  switch (block.kind) {
    case 'text':
      return { kind: 'assistant', id, markdown: block.text, ...(block.open && { streaming: true }) }
    case 'reasoning':
      return {
        kind: 'reasoning',
        id,
        summary: firstLine(block.text),
        text: block.text,
        ...(block.open && { streaming: true }),
        ...describeDuration(block.durationMs),
      }
    case 'user':
      return userRow(block.id, block)
    case 'compaction':
      return { ...block, kind: 'compaction-boundary' }
    case 'tool':
      break
  }
  const { id: toolCallId, toolName: name, input, state, output, error } = block
  const result = state === 'running' ? undefined : { content: output ?? error, isError: state === 'error' }
  const row = describeToolCall({ id, toolCallId, name, input, result })
  const showsLastLines = state === 'running' && row.kind === 'tool-bash' && typeof output === 'string'
  return showsLastLines ? { ...row, output } : row
}

function userRow(
  clientMessageId: string,
  { text, images = [], attachments }: Omit<OpeningPrompt, 'clientMessageId'>,
): UserEvent {
  return {
    kind: 'user',
    id: `optimistic-${clientMessageId}`,
    text: withAttachmentNames(text, attachments),
    clientMessageId,
    ...(images.length > 0 && { attachments: images }),
  }
}

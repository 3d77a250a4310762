import { isRecord, type CoreSessionEvent, type SessionStreamEvent } from '@loomdesk/engine-shared/browser'
import type { EventEnvelope } from '@loomdesk/ipc'
import type { LiveTurn, SessionStateChange } from '@loomdesk/ipc/areas/session'
import { beginLiveTurn, followTurn, measureWork } from '../../../../shared/liveTurn.ts'
import { isActive, isWaitingHumanInteraction, type OpeningPrompt, type RunRecord } from './runRecord.ts'

/** What an event of the main process makes of what is known of its session's work. */
export function followRun(run: RunRecord, { kind, payload }: EventEnvelope, now: number): RunRecord {
  if (kind === 'session-event') return followEngine(run, payload, now)
  if (kind === 'session-state') return followState(run, payload, now)
  // The main process knows exactly how long the turn has worked.
  if (kind === 'session-turn') return withLastTurn(run, { durationMs: measureWork(payload) })
  if (kind === 'approval-requested') {
    return { ...run, approvals: withItem(run.approvals, payload, ({ approvalId }) => approvalId) }
  }
  if (kind === 'question-asked') {
    return { ...run, questions: withItem(run.questions, payload, ({ questionId }) => questionId) }
  }
  if (kind === 'approval-resolved') return withoutCard(run, payload.approvalId)
  if (kind === 'question-resolved' || kind === 'question-expired') return withoutCard(run, payload.questionId)
  if (kind === 'log') {
    const { source: _, ...notice } = payload
    return { ...run, backgroundJobNotices: withItem(run.backgroundJobNotices, notice, ({ eventId }) => eventId) }
  }
  if (kind === 'compaction-failed') return { ...run, compactionFailure: payload }
  if (kind === 'compaction-boundary' || kind === 'session-message') {
    const next = { ...run, compactionFailure: null, contextTokens: null }
    // A running turn tells by itself that the conversation was summed up.
    return kind === 'compaction-boundary' && run.turn ? next : withNewTranscript(next)
  }
  if (kind === 'provider-tool') return { ...run, activity: { toolName: payload.toolName, detail: payload.detail } }
  return run
}

/** Opens a turn when none is open. */
export function beginTurn(run: RunRecord, now: number, opening: OpeningPrompt | null = null): RunRecord {
  if (run.turn) return run
  return { ...run, busy: true, turn: beginLiveTurn(now), opening, turnError: null, compactionFailure: null }
}

export function endTurn(run: RunRecord, endedAt: number): RunRecord {
  const { turn, opening, endedTurns, lastTurn, pausedAt } = run
  return withNewTranscript({
    ...run,
    busy: false,
    turn: null,
    endedTurns: turn ? [...endedTurns, withOpening(turn, opening)] : endedTurns,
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
  })
}

export function withNewTranscript(run: RunRecord): RunRecord {
  return { ...run, revision: run.revision + 1 }
}

/** Takes the card of an approval or a question away. */
export function withoutCard(run: RunRecord, id: string): RunRecord {
  return {
    ...run,
    approvals: without(run.approvals, ({ approvalId }) => approvalId === id),
    questions: without(run.questions, ({ questionId }) => questionId === id),
  }
}

/** The tool that a turn uses now. */
export function findActivity(turn: LiveTurn | null | undefined): RunRecord['activity'] {
  const running = turn?.blocks.findLast((block) => block.kind === 'tool' && block.state === 'running')
  return running?.kind === 'tool' ? describeActivity(running) : null
}

function describeActivity({ toolName, input }: { toolName: string; input: unknown }): RunRecord['activity'] {
  const { path, commands } = isRecord(input) ? input : {}
  const detail = path ?? (Array.isArray(commands) ? commands[0] : undefined)
  return { toolName, detail: typeof detail === 'string' ? detail.trim().split('\n', 1)[0]?.slice(0, 120) : undefined }
}

function followState(
  before: RunRecord,
  { previous, state, pendingApproval }: SessionStateChange,
  now: number,
): RunRecord {
  const run = {
    ...before,
    ...(!pendingApproval && isWaitingHumanInteraction(before) && { approvals: [], questions: [] }),
    // The failed turn was taken back, and its error with it.
    ...(previous === 'error' && state === 'idle' && { turnError: null }),
  }
  if (isActive(state)) {
    // Of a turn in another process nothing else is told, and the transcript shows how far it has come.
    return run.busy && !run.turn ? withNewTranscript(run) : { ...run, busy: true }
  }
  return run.busy && previous !== undefined && isActive(previous) ? endTurn(run, now) : run
}

function followEngine(before: RunRecord, event: CoreSessionEvent, now: number): RunRecord {
  if (event.type === 'status') return followStatus(before, event.payload.status, now)
  const run = event.type === 'pending_prompts' ? followQueue(before, event.payload, now) : before
  const turn = run.turn && followTurn(run.turn, event, now)
  const next = turn === run.turn ? run : { ...run, turn }
  const isOwnAgent = event.type === 'agent_event' && !event.payload.squadAgentId && !event.payload.event.parentAgentId
  return isOwnAgent ? followAgent(next, event.payload.event, now) : next
}

type EnginePayload<Type> = Extract<CoreSessionEvent, { type: Type }>['payload']

function followStatus(run: RunRecord, status: EnginePayload<'status'>['status'], now: number): RunRecord {
  if (status === 'running' || status === 'pending') {
    // A turn that began elsewhere: its opening message is only in the transcript.
    return run.turn ? run : withNewTranscript(beginTurn(run, now))
  }
  const ended = run.busy ? endTurn(run, now) : run
  return status === 'cancelled' ? withLastTurn(ended, { wasStopped: true }) : ended
}

function followQueue(before: RunRecord, payload: EnginePayload<'pending_prompts'>, now: number): RunRecord {
  const { prompts, delivered } = payload
  const queued = prompts.map(({ id, prompt, delivery }) =>
    delivery === 'steer' ? { id, prompt, delivery } : { id, prompt },
  )
  const run = { ...before, queued }
  if (!delivered) return run
  const isOpening = run.opening?.clientMessageId === (delivered.clientMessageId ?? delivered.id)
  // The message arrived in a turn that was running already, and stands there where the agent got it.
  if (delivered.delivery !== 'queue') return isOpening ? { ...run, opening: null } : run
  const { id, prompt: text, images, attachments, clientMessageId = id } = delivered
  const message = { clientMessageId, text, images, attachments }
  if (!run.turn) return beginTurn(run, now, message)
  // A queued message is answered before the one that was just sent, for which the open turn was begun.
  return run.turn.blocks.length === 0 && !isOpening ? { ...run, opening: message } : run
}

function followAgent(run: RunRecord, event: SessionStreamEvent, now: number): RunRecord {
  switch (event.type) {
    case 'tool_call_begun':
      return { ...run, retrying: null, activity: { toolName: event.toolName, detail: event.path } }
    case 'content_start':
      // An answer has begun, so the retry has succeeded.
      return { ...run, retrying: null, activity: event.contentType === 'tool' ? describeActivity(event) : null }
    case 'content_end':
      return event.contentType === 'tool' ? { ...run, activity: findActivity(run.turn) } : run
    case 'notice':
      return followNotice(run, event.metadata, now)
    case 'usage':
      return event.contextTokens === undefined ? run : { ...run, contextTokens: event.contextTokens }
    case 'error':
      return event.recoverable ? run : { ...run, turnError: event.error }
    case 'message_added':
    case 'iteration_start':
    case 'iteration_end':
    case 'provider_tool':
    case 'done':
      break
  }
  return run
}

function followNotice(run: RunRecord, metadata: Record<string, unknown> = {}, now: number): RunRecord {
  const { kind, attempt, maxAttempts, delayMs } = metadata
  if (kind === 'provider_retry') {
    const at = now + Number(delayMs)
    return { ...run, retrying: { attempt: Number(attempt) + 1, maxAttempts: Number(maxAttempts), at } }
  }
  return String(kind).startsWith('compaction-') ? { ...run, compacting: kind === 'compaction-started' } : run
}

function withLastTurn(run: RunRecord, facts: Partial<RunRecord['lastTurn']>): RunRecord {
  return run.lastTurn ? { ...run, lastTurn: { ...run.lastTurn, ...facts } } : run
}

/** Puts the message that has begun the turn before what the agent does, until the transcript has it. */
function withOpening(turn: LiveTurn, opening: OpeningPrompt | null): LiveTurn {
  if (!opening) return turn
  const { clientMessageId: id, ...message } = opening
  return { ...turn, blocks: [{ kind: 'user', id, ...message }, ...turn.blocks] }
}

function withItem<Item>(items: readonly Item[], item: Item, idOf: (item: Item) => string): Item[] {
  return [...items.filter((other) => idOf(other) !== idOf(item)), item]
}

function without<Item>(items: readonly Item[], isMeant: (item: Item) => boolean): readonly Item[] {
  return items.some(isMeant) ? items.filter((item) => !isMeant(item)) : items
}

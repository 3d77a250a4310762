import type { ActivityEvent, AssistantEvent, ChatEvent, UserEvent } from './chatEvent.ts'

/**
 * Folds the agent's work, and what it wrote in between, into blocks, so that the conversation reads as prompts and
 * answers. The stamp of a turn goes to the message that it closes. With `busy`, a block at the end is still being worked
 * on.
 */
export function groupTimelineActivity(rows: readonly ChatEvent[], busy: boolean): ChatEvent[] {
  const intermediate = findInterimNarration(rows)
  const timeline: ChatEvent[] = []
  let open: ActivityEvent | undefined
  for (const row of rows) {
    if (row.kind === 'turn-stamp') {
      stampMessage(timeline, row)
      continue
    }
    const isIntermediate = intermediate.has(row.id)
    if (isBoundary(row) || (row.kind === 'assistant' && !isIntermediate)) open = undefined
    // Thoughts on the way to an answer belong to the work before it. The first thoughts of a turn stand alone.
    if (isWork(row) || isIntermediate || (row.kind === 'reasoning' && open)) {
      if (!open) {
        open = { kind: 'activity', id: `activity-${row.id}`, events: [], active: false }
        timeline.push(open)
      }
      open.events.push(row)
    } else {
      timeline.push(row)
    }
  }
  if (busy && open) open.active = true
  return timeline.filter((row) => row.kind !== 'user' || row.label !== '' || row.turnStamp)
}

/** The ids of texts and thoughts behind which the agent went on working in the same turn. */
function findInterimNarration(rows: readonly ChatEvent[]): Set<string> {
  const intermediate = new Set<string>()
  let pending: string[] = []
  for (const row of rows) {
    if (row.kind === 'assistant' || row.kind === 'reasoning') {
      pending.push(row.id)
    } else if (isWork(row)) {
      for (const id of pending) intermediate.add(id)
      pending = []
    } else if (isBoundary(row) || row.kind === 'turn-stamp') {
      pending = []
    }
  }
  return intermediate
}

function isBoundary({ kind }: ChatEvent): boolean {
  return kind === 'user' || kind === 'turn-cut' || kind === 'error' || kind === 'compaction-boundary'
}

function isWork(row: ChatEvent): boolean {
  return 'toolCallId' in row
}

/** Puts the stamp on the last answer of its turn, or on the message that began a turn without one. */
function stampMessage(
  timeline: ChatEvent[],
  { endedAt, duration, tokens }: Extract<ChatEvent, { kind: 'turn-stamp' }>,
) {
  const frontier = timeline.findLastIndex((row) => row.kind === 'user' || (row.kind === 'assistant' && row.turnStamp))
  const answer = timeline.findLastIndex((row) => row.kind === 'assistant')
  const target = answer > frontier ? answer : frontier
  const message = timeline[target]
  if (message?.kind !== 'user' && message?.kind !== 'assistant') return
  timeline[target] = { ...message, turnStamp: { endedAt, duration, tokens } }
}

/** What the agent last said of the work in a block, as one line without markup. */
export function activityNarration({ events }: ActivityEvent): string | undefined {
  const narration = events.findLast((row): row is AssistantEvent => row.kind === 'assistant')
  return narration?.markdown
    .split('\n')
    .map((line) =>
      line
        .replace(lineMarker, '')
        .replaceAll(/[*_`~]/g, '')
        .trim(),
    )
    .find((line) => line !== '')
}

const lineMarker = /^\s*(?:#{1,6}\s+|>\s*|[-*+]\s+|\d+[.)]\s+)/

/** The key under which an open block is remembered. The stored transcript has the same id for its first call. */
export function openRowId({ events }: ActivityEvent): string {
  return `activity-${events.find((event) => 'toolCallId' in event)?.toolCallId}`
}

/** Finds the row, or the block that holds it. */
export function timelineIndexOfEvent(timeline: readonly ChatEvent[], id: string): number {
  return timeline.findIndex(
    (row) => row.id === id || (row.kind === 'activity' && row.events.some((event) => event.id === id)),
  )
}

/**
 * Answers rows that did not change as the objects that were handed out before, so that nothing draws them again.
 * `previous` holds those by id, and the answered ones afterwards.
 */
export function stabilizeLine(previous: Map<string, ChatEvent>, rows: readonly ChatEvent[]): ChatEvent[] {
  const next = new Map<string, ChatEvent>()
  const keep = (row: ChatEvent) => {
    const known = previous.get(row.id)
    const kept = known && isSameRow(known, row) ? known : row
    next.set(row.id, kept)
    return kept
  }
  const stable = rows.map((row) => keep(row.kind === 'activity' ? { ...row, events: row.events.map(keep) } : row))
  previous.clear()
  for (const [id, row] of next) previous.set(id, row)
  return stable
}

function isSameRow(a: ChatEvent, b: ChatEvent): boolean {
  return isSameRecord(
    a,
    b,
    (one, other) => Object.is(one, other) || (isObject(one) && isObject(other) && isSameRecord(one, other, Object.is)),
  )
}

function isSameRecord(a: object, b: object, isSame: (a: unknown, b: unknown) => boolean): boolean {
  const fields = Object.keys(a)
  if (fields.length !== Object.keys(b).length || Array.isArray(a) !== Array.isArray(b)) return false
  return fields.every((field) => Object.hasOwn(b, field) && isSame(Reflect.get(a, field), Reflect.get(b, field)))
}

function isObject(value: unknown): value is object {
  return typeof value === 'object' && value !== null
}

export interface TranscriptSummary {
  totalRows: number
  userMessages: number
  assistantMessages: number
  toolCalls: number
  toolErrors: number
  subagents: number
  lastPrompt?: string
}

/** Counts what a conversation consists of. Of its content only the last prompt is told. */
export function summarizeTranscript(rows: readonly ChatEvent[]): TranscriptSummary {
  const count = (fits: (row: ChatEvent) => boolean) => rows.filter(fits).length
  const lastPrompt = rows.findLast((row): row is UserEvent => row.kind === 'user' && row.text.trim() !== '')
  return {
    totalRows: rows.length,
    userMessages: count(({ kind }) => kind === 'user'),
    assistantMessages: count(({ kind }) => kind === 'assistant'),
    toolCalls: count(({ kind }) => kind === 'tool-bash' || kind === 'tool-edit' || kind === 'subagent'),
    toolErrors: count((row) => (row.kind === 'tool-bash' || row.kind === 'subagent') && row.state === 'error'),
    subagents: count(({ kind }) => kind === 'subagent'),
    ...(lastPrompt && { lastPrompt: lastPrompt.text }),
  }
}

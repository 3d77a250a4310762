/*
 * Folds engine events into a turn whose blocks stand in the order in which they began. followTurn
 * deals with steering prompts and chunks itself and hands the main agent's events to followAgent,
 * which writes and closes texts, records calls and adds up tokens. No function changes the turn it
 * is given: a change answers a copy. Time comes in only as an argument, so the same turn, event
 * and time give the same result.
 */
import type { CoreSessionEvent, SessionStreamEvent } from '@loomdesk/engine-shared/browser'
import type { CompactionBoundary, LiveBlock, LiveToolBlock, LiveTurn, TurnStamp } from '@loomdesk/ipc/areas/session'

type ChunkPayload = Extract<CoreSessionEvent, { type: 'chunk' }>['payload']

export function beginLiveTurn(startedAt: number): LiveTurn {
  return { startedAt, tokensIn: 0, tokensOut: 0, blocks: [] }
}

/** How long a turn has worked, without the time in which it waited for the person. */
export function measureWork({ durationMs, waitedMs = 0 }: Pick<TurnStamp, 'durationMs' | 'waitedMs'>): number {
  // The floor matters when the waiting is longer than the duration: 5000 with 1200 waited gives
  // 3800, with 6000 waited it gives 0.
  return Math.max(0, durationMs - waitedMs)
}

/**
 * What an event of the engine makes of the running turn. The same turn is answered when it changes nothing. The main
 * process and the page both follow a turn with this function, so a reloaded page can take over where the other one is.
 */
export function followTurn(turn: LiveTurn, event: CoreSessionEvent, now: number): LiveTurn {
  if (event.type === 'pending_prompts') {
    const { delivered } = event.payload
    if (delivered?.delivery !== 'steer') return turn
    // Open texts are closed first, so that what the agent writes next begins a new block below the
    // person's message instead of growing the one above it.
    return withBlock(closeTexts(turn, now), {
      kind: 'user',
      id: delivered.clientMessageId ?? delivered.id,
      text: delivered.prompt,
      images: delivered.images,
      attachments: delivered.attachments,
    })
  }
  if (event.type === 'chunk') return withLastLines(turn, event.payload)
  // Events that carry a squad agent or a parent agent come from others, whose words and tokens
  // would otherwise mix with this turn's.
  if (event.type !== 'agent_event' || event.payload.squadAgentId || event.payload.event.parentAgentId) return turn
  return followAgent(turn, event.payload.event, now)
}

function followAgent(turn: LiveTurn, event: SessionStreamEvent, now: number): LiveTurn {
  if (event.type === 'usage') {
    // The counts are added to the totals, so following the same usage event twice would count it
    // twice.
    return {
      ...turn,
      tokensIn: turn.tokensIn + event.inputTokens,
      tokensOut: turn.tokensOut + event.outputTokens,
    }
  }
  if (event.type === 'content_start') {
    // Closing the texts here keeps the order: what is written after the call lands behind it.
    if (event.contentType === 'tool') return withTool(closeTexts(turn, now), { ...event, state: 'running' })
    return event.contentType === 'text'
      ? write(turn, 'text', (text) => text + event.text, now)
      : write(turn, 'reasoning', (text) => text + event.reasoning, now)
  }
  if (event.type === 'notice' && event.metadata?.kind === 'compaction-boundary') {
    const { id, tokensBefore, tokensAfter } = event.metadata as unknown as CompactionBoundary
    return withBlock(turn, { kind: 'compaction', id, tokensBefore, tokensAfter })
  }
  if (event.type !== 'content_end') return turn
  if (event.contentType === 'tool') {
    // Only an undefined error counts as success.
    return withTool(turn, { ...event, state: event.error === undefined ? 'ok' : 'error' })
  }
  return event.contentType === 'text'
    ? close(
        write(turn, 'text', () => event.text, now),
        'text',
        now,
      )
    : close(
        write(turn, 'reasoning', () => event.reasoning, now),
        'reasoning',
        now,
      )
}

type TextKind = 'text' | 'reasoning'

/** Changes the text that is being written, or begins one. */
function write(turn: LiveTurn, kind: TextKind, change: (text: string) => string, now: number): LiveTurn {
  // Without an open block the index is -1, the lookup gives undefined, and a new block is begun
  // below.
  const index = turn.blocks.findLastIndex((block) => block.kind === kind && block.open)
  const block = turn.blocks[index]
  if (block?.kind === 'text' || block?.kind === 'reasoning') {
    return { ...turn, blocks: turn.blocks.with(index, { ...block, text: change(block.text) }) }
  }
  // Blocks are only appended or replaced in place, so their number grows and no two texts get the
  // same id: a text begun after two blocks is text-2.
  const id = `${kind}-${turn.blocks.length}`
  const begun = { id, text: change(''), open: true }
  return withBlock(turn, kind === 'text' ? { kind, ...begun } : { kind, ...begun, startedAt: now })
}

function close(turn: LiveTurn, kind: TextKind, now: number): LiveTurn {
  if (!turn.blocks.some((block) => block.kind === kind && block.open)) return turn
  return {
    ...turn,
    blocks: turn.blocks.map((block) => {
      if (block.kind === 'text' && kind === 'text') return { ...block, open: false }
      // Reasoning that is already closed is passed over, or a later close would stretch its
      // duration up to that moment.
      if (block.kind !== 'reasoning' || kind !== 'reasoning' || !block.open) return block
      return { ...block, open: false, durationMs: now - block.startedAt }
    }),
  }
}

function closeTexts(turn: LiveTurn, now: number): LiveTurn {
  return close(close(turn, 'text', now), 'reasoning', now)
}

interface ToolReport extends Pick<LiveToolBlock, 'toolName' | 'state' | 'output' | 'error'> {
  toolCallId: string
  input?: unknown
}

/**
 * Serves both the start and the end of a call, matched by its id. A known block keeps its place
 * and its first input, while state, output and error are replaced, so the result takes over from
 * the last lines shown. An end without a start is appended as a new block.
 */
function withTool(turn: LiveTurn, { toolCallId, toolName, state, input, output, error }: ToolReport): LiveTurn {
  const index = turn.blocks.findIndex((block) => block.kind === 'tool' && block.id === toolCallId)
  const known = turn.blocks[index]
  const block: LiveToolBlock = {
    kind: 'tool',
    id: toolCallId,
    toolName,
    state,
    input: known?.kind === 'tool' ? known.input : input,
    output,
    error,
  }
  return known ? { ...turn, blocks: turn.blocks.with(index, block) } : withBlock(turn, block)
}

/** Until a call has its result, its output is the last that it has shown. */
function withLastLines(turn: LiveTurn, { toolCallId, chunk: output }: ChunkPayload): LiveTurn {
  const index = turn.blocks.findIndex((block) => block.kind === 'tool' && block.id === toolCallId)
  const block = turn.blocks[index]
  // Covers an unknown call as well as one that has ended, whose full result a late chunk must not
  // replace.
  if (block?.kind !== 'tool' || block.state !== 'running') return turn
  return { ...turn, blocks: turn.blocks.with(index, { ...block, output }) }
}

function withBlock(turn: LiveTurn, block: LiveBlock): LiveTurn {
  return { ...turn, blocks: [...turn.blocks, block] }
}

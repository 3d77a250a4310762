import { type ProviderMessage, withoutUndefined } from '@loomdesk/engine-shared'
import { isRequestToAgent } from './mergeTranscript.ts'
import { deriveTitleFromPrompt, normalizeTitle } from './sessionTitle.ts'
import type { EngineSessionRecord, SessionMetadata, SessionService } from './types.ts'
import { summarizeUsageFromMessages } from './usageTotals.ts'

/** Where the history is read. */
export interface HistoryHost extends Pick<SessionService, 'listSessionManifests' | 'peekSessionMessages'> {
  /** Newest first. */
  listSessions(limit: number): Promise<EngineSessionRecord[]>
}

export interface SessionHistoryOptions {
  limit?: number
  /** Also the sessions of delegated agents. */
  includeSubagents?: boolean
  /** Looks through the folders of the sessions where the host knows fewer than asked for. */
  includeManifestFallback?: boolean
  /** False leaves out what would have to be read in a conversation. */
  hydrate?: boolean
}

/** A session with its title and its cost in US dollars, as far as anybody knows them. */
export interface SessionHistoryRow extends EngineSessionRecord {
  metadata?: SessionMetadata & { totalCost?: number }
}

const DEFAULT_LIMIT = 200
const MAX_LIMIT = 2000
/** How many rows are read for each that is wanted: those of delegated agents fall out. */
const SCAN_FACTOR = 5
/** For so long an agent can be silent in the middle of a turn. */
const SILENCE_MS = 10 * 60_000

/** Past and present sessions, newest first. One whose conversation cannot be read is listed with what is known without it. */
export async function listSessionHistory(
  host: HistoryHost,
  { limit: wanted, includeSubagents, includeManifestFallback, hydrate }: SessionHistoryOptions = {},
): Promise<SessionHistoryRow[]> {
  const limit = normalizeLimit(wanted)
  const known = await listHostSessionRows(host, limit, includeSubagents === true)
  const isShort = includeManifestFallback === true && known.length < limit
  const unlisted = isShort ? listManifestHistoryRows(host, known, Math.min(500, Math.max(100, limit * 2))) : []
  const listed = unlisted.length === 0 ? known : [...known, ...unlisted].toSorted(byStart).slice(0, limit)
  const rows: SessionHistoryRow[] = []
  // One after the other: each conversation may be large.
  for (const row of listed) rows.push(await completeRow(host, row, hydrate !== false))
  return rows
}

async function listHostSessionRows(
  host: HistoryHost,
  limit: number,
  includeSubagents: boolean,
): Promise<EngineSessionRecord[]> {
  const scanned = includeSubagents ? limit : Math.min(MAX_LIMIT, limit * SCAN_FACTOR)
  const rows = await host.listSessions(scanned)
  return rows.filter(({ isSubagent }) => includeSubagents || !isSubagent).slice(0, limit)
}

function listManifestHistoryRows(
  host: HistoryHost,
  known: readonly EngineSessionRecord[],
  limit: number,
): EngineSessionRecord[] {
  const ids = new Set(known.map(({ sessionId }) => sessionId))
  const rows = host.listSessionManifests().filter(({ sessionId }) => !ids.has(sessionId))
  return rows.toSorted(byStart).slice(0, limit)
}

/** Sessions that began in the same moment are told apart by the time in their ids. */
function byStart(a: EngineSessionRecord, b: EngineSessionRecord): number {
  return (
    compare(b.startedAt, a.startedAt) ||
    compare(extractSessionRecencyToken(b.sessionId), extractSessionRecencyToken(a.sessionId)) ||
    compare(b.sessionId, a.sessionId)
  )
}

function compare<Value extends string | number>(a: Value, b: Value): number {
  if (a === b) return 0
  return a < b ? -1 : 1
}

/** The latest time in milliseconds that an id names, or 0. */
function extractSessionRecencyToken(sessionId: string): number {
  return Math.max(0, ...(sessionId.match(/\d{13,}/g) ?? []).map(Number))
}

/** Reads the conversation only where something is missing that it would tell. */
async function completeRow(host: HistoryHost, row: EngineSessionRecord, hydrate: boolean): Promise<SessionHistoryRow> {
  const { title, totalCost, provider, model } = row.metadata ?? {}
  const known = {
    title: normalizeTitle(title),
    // Free models cost 0, and that is known.
    totalCost: typeof totalCost === 'number' && Number.isFinite(totalCost) ? totalCost : undefined,
    provider: asKnown(row.provider) ?? asKnown(provider),
    model: asKnown(row.model) ?? asKnown(model),
  }
  const mayRest = row.status === 'running' && row.interactive
  const isComplete = Object.values(known).every((value) => value !== undefined)
  const needsMessages = mayRest || (hydrate && !isComplete)
  const messages = (needsMessages && (await host.peekSessionMessages(row.sessionId))) || []
  const status = mayRest && isAtRest(row, messages) ? 'idle' : row.status
  const read = hydrate && !isComplete && messages.length > 0 ? describeConversation(messages) : undefined
  const metadata = {
    ...row.metadata,
    title: known.title ?? read?.title,
    totalCost: known.totalCost ?? read?.totalCost,
  }
  return {
    ...row,
    status,
    provider: known.provider ?? read?.provider ?? '',
    model: known.model ?? read?.model ?? '',
    metadata: withoutUndefined(metadata),
  }
}

/**
 * Whether a conversation ends with an old answer. Its turn is over then, although the process that ran it has not stored so.
 */
function isAtRest({ pid }: EngineSessionRecord, messages: readonly ProviderMessage[]): boolean {
  const last = messages.at(-1)
  const isAnswer = last?.role === 'assistant' && !last.metadata?.interrupted && !callsTool(last)
  return pid !== process.pid && isAnswer && Date.now() - (last.ts ?? 0) > SILENCE_MS
}

function callsTool({ content }: ProviderMessage): boolean {
  return typeof content !== 'string' && content.some(({ type }) => type === 'tool_use')
}

function describeConversation(messages: readonly ProviderMessage[]) {
  const models = messages.map(({ modelInfo }) => modelInfo).toReversed()
  return {
    title: inferTitle(messages.filter(isRequestToAgent)) ?? inferTitle(messages.filter(isAnswer)),
    provider: models.map((info) => asKnown(info?.provider)).find(Boolean),
    model: models.map((info) => asKnown(info?.id)).find(Boolean),
    totalCost: summarizeUsageFromMessages(messages).totalCost,
  }
}

function isAnswer({ role }: ProviderMessage): boolean {
  return role === 'assistant'
}

function inferTitle(messages: readonly ProviderMessage[]): string | undefined {
  for (const { content, metadata } of messages) {
    const blocks = typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content
    const text = blocks.flatMap((block) => (block.type === 'text' ? block.text.trim() : [])).join('\n')
    const title = deriveTitleFromPrompt(metadata?.typedText ?? text.trim())
    if (title !== undefined) return title
  }
  return undefined
}

function asKnown(value: unknown): string | undefined {
  return typeof value === 'string' ? value.trim() || undefined : undefined
}

function normalizeLimit(limit = DEFAULT_LIMIT): number {
  return Number.isNaN(limit) ? DEFAULT_LIMIT : Math.min(MAX_LIMIT, Math.max(0, Math.trunc(limit)))
}

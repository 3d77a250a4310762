import { existsSync, readdirSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { isRecord, type ProviderMessage } from '@loomdesk/engine-shared'
import { peekPersistedMessagesFile } from './messagesFile.ts'
import type { SessionMetadata } from './types.ts'

/** What was used of models, without gaps: what nobody reported counts as 0. */
export interface UsageTotals {
  inputTokens: number
  outputTokens: number
  cacheReadTokens: number
  cacheWriteTokens: number
  /** US dollars. */
  totalCost: number
}

const NOTHING: Readonly<UsageTotals> = {
  inputTokens: 0,
  outputTokens: 0,
  cacheReadTokens: 0,
  cacheWriteTokens: 0,
  totalCost: 0,
}

const FIELDS = Object.keys(NOTHING) as (keyof UsageTotals)[]

export function accumulateUsageTotals(baseline: UsageTotals, usage: Partial<UsageTotals>): UsageTotals {
  return mapFields((field) => baseline[field] + Math.max(0, usage[field] ?? 0))
}

/** Adds up what the answers of a conversation have used. */
export function summarizeUsageFromMessages(messages: readonly ProviderMessage[]): UsageTotals {
  let totals: UsageTotals = NOTHING
  for (const { metrics } of messages) {
    if (!metrics) continue
    const { cost, ...tokens } = metrics
    const reported = { ...tokens, totalCost: cost }
    totals = accumulateUsageTotals(
      totals,
      mapFields((field) => asNumber(reported[field])),
    )
  }
  return totals
}

/** Where an earlier process has counted more, that holds. */
export function withPersistedAggregateUsageFloor(
  usage: UsageTotals,
  metadata: SessionMetadata | undefined,
): UsageTotals {
  const { aggregateUsage, aggregatedAgentsCost } = metadata ?? {}
  const persisted = parseAccumulatedUsage(aggregateUsage)
  if (persisted) return maxAccumulatedUsage(usage, persisted)
  // Earlier versions kept the cost alone.
  return { ...usage, totalCost: Math.max(usage.totalCost, asNumber(aggregatedAgentsCost)) }
}

/** Nothing unless all five are there. */
export function parseAccumulatedUsage(value: unknown): UsageTotals | undefined {
  if (!isRecord(value) || !FIELDS.every((field) => Number.isFinite(value[field]))) return undefined
  return mapFields((field) => Number(value[field]))
}

function maxAccumulatedUsage(a: UsageTotals, b: UsageTotals): UsageTotals {
  return mapFields((field) => Math.max(a[field], b[field]))
}

/** Adds up the conversations that lie beside a session's own. One that cannot be read counts as nothing. */
export function summarizePersistedSquadmateUsage(messagesPath: string, sessionId: string): UsageTotals {
  const folder = dirname(messagesPath)
  const own = new Set([resolve(messagesPath), join(folder, `${sessionId}.messages.json`)])
  let totals: UsageTotals = NOTHING
  for (const name of existsSync(folder) ? readdirSync(folder) : []) {
    const path = join(folder, name)
    if (!name.endsWith('.messages.json') || own.has(path)) continue
    totals = accumulateUsageTotals(totals, summarizeUsageFromMessages(peekPersistedMessagesFile(path) ?? []))
  }
  return totals
}

function mapFields(read: (field: keyof UsageTotals) => number): UsageTotals {
  return Object.fromEntries(FIELDS.map((field) => [field, read(field)])) as unknown as UsageTotals
}

/** Files may hold anything. */
function asNumber(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : 0
}

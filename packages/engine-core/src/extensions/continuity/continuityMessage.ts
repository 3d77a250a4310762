/*
 * Builds the message that carries a session's account and places it in a conversation. The account
 * is cut to its budget first, then written out under one heading per section.
 */
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { isCompactionSummary } from '../../sessions/index.ts'
import { applyContinuityBudgets } from './continuityBudgets.ts'
import { CONTINUITY_SECTIONS, type ContinuityRecord } from './continuityRecord.ts'

/** Puts the account before the latest summary, in the place of an older one. It is cut where there is less room for it. */
export function attachContinuity(
  messages: readonly ProviderMessage[],
  record: ContinuityRecord,
  maxTokens?: number,
): ProviderMessage[] {
  // Dropping older accounts first keeps a repeated call from piling them up, and the index found
  // next then fits the shortened list.
  const others = messages.filter(({ metadata }) => metadata?.kind !== 'session_continuity')
  // Without a summary findLastIndex gives -1, which becomes 0: the account then opens the
  // conversation.
  const place = Math.max(0, others.findLastIndex(isCompactionSummary))
  return others.toSpliced(place, 0, buildContinuityMessage(record, maxTokens))
}

function buildContinuityMessage(record: ContinuityRecord, maxTokens: number | undefined): ProviderMessage {
  const { sessionId, revision, coveredMessageId } = record
  // An undefined maxTokens lets the default budget of applyContinuityBudgets apply.
  const sections = applyContinuityBudgets(record.sections, maxTokens)
  const heading = `Historical session continuity (revision ${revision}, covered through message ${coveredMessageId}). This is earlier background: the newer conversation summary and later user requests take precedence.`
  const texts = CONTINUITY_SECTIONS.map((name) => `## ${name}\n${sections[name] || '(none)'}`)
  return {
    id: `continuity:${sessionId}:${revision}`,
    role: 'user',
    content: [heading, ...texts].join('\n\n'),
    ts: Date.now(),
    metadata: { kind: 'session_continuity', sessionId, continuityRevision: revision, coveredMessageId },
  }
}

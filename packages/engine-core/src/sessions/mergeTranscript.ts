import type { ProviderMessage } from '@loomdesk/engine-shared'

/**
 * The whole transcript of a session whose agent holds `incoming`. After a compaction the agent goes on from a summary and
 * the messages that it kept; those before them are only in `stored` and stay. Every message is there once.
 */
export function mergeTranscriptMessages(
  stored: readonly ProviderMessage[],
  incoming: readonly ProviderMessage[],
): ProviderMessage[] {
  const summary = incoming.findIndex(isCompactionSummary)
  // What a compaction puts before its summary is for the model only.
  const live = summary < 0 ? incoming : incoming.slice(summary)

  const begin = stored.findIndex(({ id }) => id === live[0]?.id)
  const earlier = begin >= 0 ? stored.slice(0, begin) : summary < 0 ? [] : stored
  const liveIds = new Set(live.map(({ id }) => id))
  return [...earlier.filter(({ id }) => !liveIds.has(id)), ...live]
}

/** Whether an agent's context began anew with the message, which sums up those before it. */
export function isCompactionSummary({ metadata }: ProviderMessage): boolean {
  return metadata?.kind === 'compaction_summary'
}

const CONTEXT_KINDS: readonly unknown[] = [
  'compaction_summary',
  'compaction_file_reinjection',
  'compaction_prompt',
  'session_continuity',
]

/** Whether a compaction has written the message for the agent alone: it is no part of what people and agents said. */
export function isContextMessage({ metadata }: ProviderMessage): boolean {
  return CONTEXT_KINDS.includes(metadata?.kind)
}

/**
 * Whether the message asks the agent for something, be it as a person wrote it or as the copy that a compaction has kept.
 * Results of tools, reminders and summaries have the same role.
 */
export function isRequestToAgent(message: ProviderMessage): boolean {
  const { role, content, metadata } = message
  if (role !== 'user' || metadata?.internal || metadata?.kind === 'recovery_notice') return false
  if (isContextMessage(message) && !isKeptCopy(message)) return false
  return typeof content === 'string' || content.every(({ type }) => type !== 'tool_result')
}

export function isKeptCopy({ metadata }: ProviderMessage): boolean {
  return metadata?.kind === 'compaction_prompt'
}

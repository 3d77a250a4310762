import { isRecord } from '@loomdesk/engine-shared'

/** How an agent has ended its work on a task. */
export type UltraVerdict = { summary: string; evidence?: string[] } & (
  | { phase: 'implementation'; status: 'ready_for_review' }
  | { phase: 'review'; status: 'approved' }
  | { phase: 'review'; status: 'changes_requested'; reason: string }
  | { phase: 'implementation' | 'review'; status: 'blocked'; reason: string }
)

/** How much of a reply is quoted, which is enough to see what stands in the place of its verdict. */
const QUOTED_END = 200

/** The verdict with which a reply ends. Agents that give a reason often leave out the summary. */
export function readUltraVerdict(reply: string, phase: UltraVerdict['phase']): UltraVerdict {
  const { reason, summary = reason, ...rest } = extractUltraVerdictJson(reply)
  const verdict = { ...rest, reason, summary, phase }
  if (isDispatchResult(verdict)) return verdict
  throw new Error(`The agent has ended without a valid verdict: ${JSON.stringify(verdict).slice(0, 500)}`)
}

/** Finds the JSON object with which a reply ends, be it bare, behind prose or in a fenced block. */
export function extractUltraVerdictJson(reply: string): Record<string, unknown> {
  const trimmed = reply.trim()
  const text = (/```(?:json)?\s*([^]*?)```$/i.exec(trimmed)?.[1] ?? trimmed).trim()
  if (!text.endsWith('}')) {
    throw new Error(`Ultra agent returned no JSON verdict at the end of its reply: ${trimmed.slice(-QUOTED_END)}`)
  }
  const verdict = findLastObject(text)
  if (verdict) return verdict
  throw new Error(`Ultra agent returned no complete JSON verdict at the end of its reply: ${text.slice(-QUOTED_END)}`)
}

/** Looks backwards, since prose may hold a lone brace. The outermost object counts, not one that it ends with. */
function findLastObject(text: string): Record<string, unknown> | undefined {
  for (let start = text.lastIndexOf('{'); start !== -1; start = start > 0 ? text.lastIndexOf('{', start - 1) : -1) {
    try {
      const value: unknown = JSON.parse(text.slice(start))
      if (isRecord(value)) return value
    } catch {
      // The JSON value that begins here is not closed.
    }
  }
  return undefined
}

/** Whether a value is a verdict that its phase allows. */
export function isDispatchResult(value: unknown): value is UltraVerdict {
  if (!isRecord(value) || !isText(value.summary)) return false
  const { phase, status, reason } = value
  if (phase !== 'implementation' && phase !== 'review') return false
  if (status === 'blocked') return isText(reason)
  if (phase === 'implementation') return status === 'ready_for_review'
  return status === 'approved' || (status === 'changes_requested' && isText(reason))
}

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

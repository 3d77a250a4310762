import type { ParseKeys } from 'i18next'
import { i18n } from '../../i18n/index.ts'
import { translateMessage } from '../../ipc/index.ts'

/** How the scheduler itself words why a run has not come to its end. */
const REASONS: readonly (readonly [beginning: string, key: ParseKeys])[] = [
  ['lease expired', 'automations.reasons.crashed'],
  ['runner stopped', 'automations.reasons.closed'],
  ['cron run timed out', 'automations.reasons.timedOut'],
  ['superseded', 'automations.reasons.replaced'],
  ['missed', 'automations.reasons.missed'],
  ['skipped: the automation is paused', 'automations.reasons.paused'],
  ['the automation was paused', 'automations.reasons.paused'],
  ['skipped', 'automations.reasons.busy'],
  ['stopped by a person', 'automations.reasons.stopped'],
]

/** Why a run has failed or was left out, in the person's words where the reason is known. */
export function describeRunError(error: string): string {
  const known = REASONS.find(([beginning]) => error.startsWith(beginning))
  return known ? i18n.t(known[1]) : translateMessage(error)
}

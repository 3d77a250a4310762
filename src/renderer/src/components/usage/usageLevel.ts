/** How close an account is to a limit. "unknown" where its provider publishes none. */
export type OrbLevel = 'unknown' | 'ok' | 'warn' | 'critical'

export function orbLevel(percent: number | undefined): OrbLevel {
  if (percent === undefined) return 'unknown'
  if (percent < 75) return 'ok'
  return percent < 90 ? 'warn' : 'critical'
}

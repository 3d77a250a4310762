const MINUTE_MS = 60_000
const HOUR_MINUTES = 60
const DAY_MINUTES = 24 * HOUR_MINUTES

/** How long it is until then: "45s", "12m", "1h 59m", "2d 3h". Nothing once it is over. */
export function formatCountdown(resetsAt: string, now = Date.now()): string | undefined {
  const left = Date.parse(resetsAt) - now
  if (!(left > 0)) return undefined
  if (left < MINUTE_MS) return `${Math.ceil(left / 1_000)}s`
  const minutes = Math.floor(left / MINUTE_MS)
  if (minutes < HOUR_MINUTES) return `${minutes}m`
  if (minutes < DAY_MINUTES) return `${Math.floor(minutes / HOUR_MINUTES)}h ${minutes % HOUR_MINUTES}m`
  return `${Math.floor(minutes / DAY_MINUTES)}d ${Math.floor((minutes % DAY_MINUTES) / HOUR_MINUTES)}h`
}

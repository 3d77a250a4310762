/** A time span as people say it: "14s", "2m 05s", "1h 12m". */
export function formatDuration(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1000))
  const minutes = Math.floor(seconds / 60)
  if (minutes === 0) return `${seconds}s`
  return minutes < 60
    ? `${minutes}m ${twoDigits(seconds % 60)}s`
    : `${Math.floor(minutes / 60)}h ${twoDigits(minutes % 60)}m`
}

function twoDigits(value: number): string {
  return String(value).padStart(2, '0')
}

/** A count of tokens in little room: "950", "12.3k", "2.0M", "2.0G". */
export function formatTokens(count: number): string {
  const units = [
    [1e9, 'G'],
    [1e6, 'M'],
    [1e3, 'k'],
  ] as const
  // What would round up to the next unit is told in that one.
  const unit = units.find(([size]) => count >= size * 0.99995)
  return unit ? `${(count / unit[0]).toFixed(1)}${unit[1]}` : String(count)
}

/** US dollars per million tokens. A missing price is unknown, not free. */
export interface ModelPricing {
  input?: number
  output?: number
  cacheRead?: number
  cacheWrite?: number
}

/** Hours in which a model has another price. All times are UTC. */
export interface PricingWindow {
  /** The weekdays on which the window starts, from 0 for Sunday to 6 for Saturday. None means every day. */
  days?: number[]
  /** As "01:00". The minute itself belongs to the window. */
  startUtc: string
  /** As "04:00", no longer in the window. An end that is not after the start lies on the next day. */
  endUtc: string
  pricing: ModelPricing
}

export interface PricingResolution {
  /** The price in force. */
  pricing: ModelPricing
  /** The lowest price that the model ever has. */
  cheapest: ModelPricing
  /** Whether the price in force is above the lowest. */
  isPeak: boolean
  changesAt?: Date
}

/** What a model costs at a moment, and until when. */
export function resolvePricingAt(
  basePricing: ModelPricing | undefined,
  windows: readonly PricingWindow[] | undefined,
  at: Date,
): PricingResolution {
  const base = basePricing ?? {}
  if (!windows?.length) return { pricing: base, cheapest: base, isPeak: false }

  const active = findActiveWindow(windows, at.getUTCDay(), minuteOfDay(at))
  const pricing = active?.pricing ?? base
  const cheapest = windows.reduce(
    (best, window) => (sumPrices(window.pricing) < sumPrices(best) ? window.pricing : best),
    base,
  )
  return {
    pricing,
    cheapest,
    isPeak: sumPrices(pricing) > sumPrices(cheapest),
    changesAt: findNextChange(windows, at, active),
  }
}

/** The window in force: the first of the list that covers the moment. */
function findActiveWindow(
  windows: readonly PricingWindow[],
  weekday: number,
  minute: number,
): PricingWindow | undefined {
  return windows.find((window) => covers(window, weekday, minute))
}

function covers(window: PricingWindow, weekday: number, minute: number): boolean {
  const start = toMinutes(window.startUtc)
  const end = toMinutes(window.endUtc)
  const crossesMidnight = start >= end
  const isInside = crossesMidnight ? minute >= start || minute < end : minute >= start && minute < end
  if (!isInside || !window.days?.length) return isInside
  const startedYesterday = crossesMidnight && minute < end
  return window.days.includes(startedYesterday ? (weekday + 6) % 7 : weekday)
}

/** Looks at every start and end of a window from today to the same weekday of next week. */
function findNextChange(
  windows: readonly PricingWindow[],
  at: Date,
  activeNow: PricingWindow | undefined,
): Date | undefined {
  const boundaries = new Set(windows.flatMap((window) => [toMinutes(window.startUtc), toMinutes(window.endUtc)]))
  const minutes = [...boundaries].toSorted((a, b) => a - b)
  for (let day = 0; day <= 7; day++) {
    for (const minute of minutes) {
      if (day === 0 && minute <= minuteOfDay(at)) continue
      if (findActiveWindow(windows, (at.getUTCDay() + day) % 7, minute) === activeNow) continue
      return new Date(Date.UTC(at.getUTCFullYear(), at.getUTCMonth(), at.getUTCDate() + day, 0, minute))
    }
  }
  return undefined
}

/**
 * How dear a pricing is. Cache prices stay out of it, since one pricing may name them and another not. An unknown price
 * is neither above nor below another.
 */
function sumPrices({ input, output }: ModelPricing): number {
  return input === undefined && output === undefined ? NaN : (input ?? 0) + (output ?? 0)
}

function minuteOfDay(at: Date): number {
  return at.getUTCHours() * 60 + at.getUTCMinutes()
}

function toMinutes(time: string): number {
  const [hours, minutes] = time.split(':')
  return Number(hours) * 60 + Number(minutes)
}

import { z } from 'zod'
import type { PricingWindow } from './pricing.ts'

const price = z.number().nonnegative().optional()
const timeOfDay = z.string().regex(/^(?:[01]\d|2[0-3]):[0-5]\d$/)

/** The form of a pricing window, for windows that come from a file or a form. */
export const PricingWindowSchema: z.ZodType<PricingWindow> = z.object({
  days: z.array(z.int().min(0).max(6)).optional(),
  startUtc: timeOfDay,
  endUtc: timeOfDay,
  pricing: z.object({ input: price, output: price, cacheRead: price, cacheWrite: price }),
})

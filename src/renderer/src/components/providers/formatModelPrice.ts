import type { ModelPricing } from '@loomdesk/engine-shared/browser'
import { formatPrice } from '../../i18n/format.ts'

/** What a million tokens cost, as "$3 / $15" for prompt and answer. Nothing where no price is known. */
export function formatModelPrice({ input, output }: ModelPricing = {}): string | undefined {
  if (input === undefined && output === undefined) return undefined
  return [input, output].map((price) => (price === undefined ? '?' : formatPrice(price))).join(' / ')
}

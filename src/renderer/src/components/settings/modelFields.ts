import type { ModelPricing } from '@loomdesk/engine-shared/browser'
import type { ChannelRequest } from '@loomdesk/ipc'
import type { ModelPricingDeclaration, ProviderModelCache } from '@loomdesk/ipc/areas/provider'

type PriceKind = keyof ModelPricing
export const PRICE_KINDS: readonly PriceKind[] = ['input', 'output', 'cacheRead', 'cacheWrite']

/** Prices as they are typed. An empty one is left open. */
export type PriceTexts = Record<PriceKind, string>

export interface PriceHours {
  /** From 0 for Sunday to 6 for Saturday. */
  days: number[]
  startUtc: string
  endUtc: string
  pricing: PriceTexts
}

/** What a person says about a model, as the form has it. */
export interface ModelFields {
  alias: string
  contextWindow: string
  maxSubagents: string
  vision: ChannelRequest<'provider:setModelVision'>['mode']
  thinking: ChannelRequest<'provider:setModelThinking'>['mode']
  effortScale: NonNullable<ChannelRequest<'provider:setModelThinking'>['effortScale']>
  pricing: PriceTexts
  hours: PriceHours[]
}

const NO_PRICES: PriceTexts = { input: '', output: '', cacheRead: '', cacheWrite: '' }

/** In the order of a week. */
export const WEEKDAYS = [1, 2, 3, 4, 5, 6, 0]

export const NEW_HOURS: PriceHours = { days: [1, 2, 3, 4, 5], startUtc: '01:00', endUtc: '04:00', pricing: NO_PRICES }

export function readModelFields(cache: ProviderModelCache, id: string): ModelFields {
  const { pricing, windows = [] } = own(cache.pricing, id)?.declared ?? {}
  return {
    alias: own(cache.aliases, id) ?? '',
    contextWindow: toText(own(cache.contexts, id)?.manualContextWindow),
    maxSubagents: toText(own(cache.maxSubagents, id)),
    vision: own(cache.vision, id) ?? 'auto',
    thinking: (own(cache.thinking, id) as ModelFields['thinking'] | undefined) ?? 'auto',
    effortScale: (own(cache.effortScales, id) as ModelFields['effortScale'] | undefined) ?? 'none',
    pricing: toPriceTexts(pricing),
    hours: windows.map(({ days, startUtc, endUtc, pricing: prices }) => ({
      // No day at all means every one.
      days: days?.length ? days : WEEKDAYS,
      startUtc,
      endUtc,
      pricing: toPriceTexts(prices),
    })),
  }
}

export function toPricingDeclaration({ pricing, hours }: ModelFields): ModelPricingDeclaration {
  return {
    pricing: readPrices(pricing),
    // Hours without a day are left out: stored, they would hold on every day.
    windows: hours
      .filter(({ days }) => days.length > 0)
      .map((window) => ({ ...window, pricing: readPrices(window.pricing) })),
  }
}

export function toPriceTexts(pricing: ModelPricing = {}): PriceTexts {
  const { input, output, cacheRead, cacheWrite } = pricing
  return {
    input: toText(input),
    output: toText(output),
    cacheRead: toText(cacheRead),
    cacheWrite: toText(cacheWrite),
  }
}

/** Null for an empty text, and nothing for what is no whole number within the limits. */
export function readWhole(text: string, from: number, to = Number.MAX_SAFE_INTEGER): number | null | undefined {
  if (text.trim() === '') return null
  const value = Number(text)
  return Number.isSafeInteger(value) && value >= from && value <= to ? value : undefined
}

/** Models are named by others, also "constructor". */
export function own<Value>(record: Readonly<Record<string, Value>> | undefined, id: string): Value | undefined {
  return record && Object.hasOwn(record, id) ? record[id] : undefined
}

/** Null for an empty text, and nothing for what is no price. */
export function readPrice(text: string): number | null | undefined {
  if (text.trim() === '') return null
  const price = Number(text.replace(',', '.'))
  return Number.isFinite(price) && price >= 0 ? price : undefined
}

export function hasValidPrices({ pricing, hours }: Pick<ModelFields, 'hours' | 'pricing'>): boolean {
  const texts = [pricing, ...hours.map((window) => window.pricing)].flatMap((prices) => Object.values(prices))
  return texts.every((text) => readPrice(text) !== undefined)
}

function readPrices(texts: PriceTexts) {
  const prices = PRICE_KINDS.map((kind) => [kind, readPrice(texts[kind])] as const)
  return Object.fromEntries(prices.filter(([, price]) => typeof price === 'number'))
}

function toText(value: number | undefined): string {
  return value === undefined ? '' : String(value)
}

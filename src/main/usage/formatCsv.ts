/*
 * Writes metric buckets as CSV text, with each value passing through one formatter that handles
 * missing values, numbers and texts.
 */
import type { MetricBucket } from '@loomdesk/ipc/areas/metrics'

/**
 * The names must keep the order in which the fields are listed below.
 */
const HEADER = 'date,provider,model,inputTokens,outputTokens,cacheReadTokens,cacheWriteTokens,costUsd,turns'

/**
 * Plain conversion would write 1e-7; this writes 0.0000001. Grouping is off because its commas
 * would split a field.
 */
const exactNumber = new Intl.NumberFormat('en', { useGrouping: false, maximumFractionDigits: 100 })

/** One line for each bucket, without the account. */
export function formatCsv(buckets: readonly MetricBucket[]): string {
  const lines = buckets.map((bucket) => {
    const { date, provider, model, tokensIn, tokensOut, cacheReadTokens, cacheWriteTokens, costUsd, turns } = bucket
    return [date, provider, model, tokensIn, tokensOut, cacheReadTokens, cacheWriteTokens, costUsd, turns]
      .map(formatField)
      .join(',')
  })
  return [HEADER, ...lines, ''].join('\n')
}

function formatField(value: string | number | undefined): string {
  // An unknown cost stays empty, which differs from a cost of 0.
  if (value === undefined) return ''
  if (typeof value === 'number') return exactNumber.format(value)
  // Spreadsheets take such a text for a formula, and run it.
  const text = /^[=+\-@\t\r]/.test(value) ? `'${value}` : value
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

import { CHARS_PER_TOKEN } from '@loomdesk/engine-shared/browser'

/** Agents read longer commands cut. */
const MAX_ESTIMATED_COMMAND_CHARS = 4_000
/** More of a tool's answer does not reach the model. */
const MAX_ESTIMATED_TOOL_CHARS = 100_000
const MAX_ESTIMATED_FILE_CHARS = 200_000
/** Instructions and tools, which no row shows. */
const HIDDEN_CONTEXT_ALLOWANCE_TOKENS = 4_000

/** What a row of the conversation may hold. */
interface MeasuredRow {
  kind: string
  text?: string
  markdown?: string
  reasoning?: string
  command?: string
  output?: unknown
  detail?: string
  content?: string
  tokensAfter?: number
}

/**
 * How many tokens a conversation has for its agent, going by the rows since it was last summed up. Nothing where one of them
 * cannot be measured, or there are none.
 */
export function estimateContextUsage(rows: readonly MeasuredRow[]): number | undefined {
  const boundary = rows.findLastIndex(({ kind }) => kind === 'compaction-boundary')
  const summed = boundary === -1 ? 0 : (rows[boundary]?.tokensAfter ?? -1)
  const sizes = rows.slice(boundary + 1).map(measureRow)
  if (rows.length === 0 || !(summed >= 0) || sizes.includes(undefined)) return undefined
  const characters = sizes.reduce<number>((sum, size = 0) => sum + size, 0)
  return Math.ceil(characters / CHARS_PER_TOKEN) + HIDDEN_CONTEXT_ALLOWANCE_TOKENS + summed
}

/** Rows are replaced, never changed. */
const knownSizes = new WeakMap<MeasuredRow, number | undefined>()

function measureRow(row: MeasuredRow): number | undefined {
  if (!knownSizes.has(row)) knownSizes.set(row, estimateEventChars(row))
  return knownSizes.get(row)
}

function estimateEventChars(row: MeasuredRow): number | undefined {
  const { text = '', markdown = '', reasoning = '', command = '', output, detail, content = '' } = row
  try {
    const result = output ?? detail ?? ''
    const size =
      text.length +
      markdown.length +
      reasoning.length +
      Math.min(command.length, MAX_ESTIMATED_COMMAND_CHARS) +
      Math.min(toText(result).length, MAX_ESTIMATED_TOOL_CHARS) +
      Math.min(content.length, MAX_ESTIMATED_FILE_CHARS)
    return size || Math.min(toText(row).length, MAX_ESTIMATED_TOOL_CHARS)
  } catch {
    return undefined
  }
}

function toText(value: unknown): string {
  return typeof value === 'string' ? value : JSON.stringify(value)
}

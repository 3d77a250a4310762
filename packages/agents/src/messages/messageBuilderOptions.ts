import type { MediaBudget } from '@loomdesk/engine-shared'

export interface MessageBuilderOptions {
  /** The longest text inside a tool result, in characters. */
  maxToolResultChars?: number
  /** The longest attached file, in characters. */
  maxFileContentChars?: number
  /** All text of one request, in bytes. */
  maxTotalTextBytes?: number
  mediaBudget?: Partial<MediaBudget>
  maxAssistantTextChars?: number
  /** Above this length, an answer is looked through for tool calls that a model wrote as text again and again. */
  maxAssistantToolMarkupChars?: number
  /** How much outdated file content has to come together before it is replaced. Infinity keeps all of it. */
  minOutdatedRewriteBytes?: number
  maxDesktopScreenshots?: number
}

/** About 25,000 tokens. */
const DEFAULT_MAX_TOOL_RESULT_CHARS = 100_000
const DEFAULT_MAX_FILE_CONTENT_CHARS = 200_000
/** More than the largest context window holds, and less than providers accept as a request. */
const DEFAULT_MAX_TOTAL_TEXT_BYTES = 8 * 1024 * 1024
const DEFAULT_MAX_ASSISTANT_TEXT_CHARS = 200_000
const DEFAULT_MAX_ASSISTANT_TOOL_MARKUP_CHARS = 20_000
/** About 32,000 tokens. Replacing less costs more, in a new prompt cache, than it saves. */
const DEFAULT_MIN_OUTDATED_REWRITE_BYTES = 128 * 1024
const DEFAULT_MAX_DESKTOP_SCREENSHOTS = 2

export function resolveMessageBuilderOptions(options: MessageBuilderOptions): Required<MessageBuilderOptions> {
  const { minOutdatedRewriteBytes: minRewrite = DEFAULT_MIN_OUTDATED_REWRITE_BYTES } = options
  return {
    maxToolResultChars: normalizePositiveLimit(options.maxToolResultChars, DEFAULT_MAX_TOOL_RESULT_CHARS),
    maxFileContentChars: normalizePositiveLimit(options.maxFileContentChars, DEFAULT_MAX_FILE_CONTENT_CHARS),
    maxTotalTextBytes: normalizePositiveLimit(options.maxTotalTextBytes, DEFAULT_MAX_TOTAL_TEXT_BYTES),
    mediaBudget: options.mediaBudget ?? {},
    maxAssistantTextChars: normalizePositiveLimit(options.maxAssistantTextChars, DEFAULT_MAX_ASSISTANT_TEXT_CHARS),
    maxAssistantToolMarkupChars: normalizePositiveLimit(
      options.maxAssistantToolMarkupChars,
      DEFAULT_MAX_ASSISTANT_TOOL_MARKUP_CHARS,
    ),
    minOutdatedRewriteBytes: minRewrite >= 0 ? minRewrite : DEFAULT_MIN_OUTDATED_REWRITE_BYTES,
    maxDesktopScreenshots: normalizePositiveLimit(options.maxDesktopScreenshots, DEFAULT_MAX_DESKTOP_SCREENSHOTS),
  }
}

const MESSAGE_BUILDER_LIMIT_ENV = {
  maxToolResultChars: 'LOOMDESK_MAX_TOOL_RESULT_CHARS',
  maxTotalTextBytes: 'LOOMDESK_MAX_REQUEST_TEXT_BYTES',
  minOutdatedRewriteBytes: 'LOOMDESK_MIN_OUTDATED_REWRITE_BYTES',
} as const

/** Reads the limits that the environment sets. */
export function getMessageBuilderOptionsFromEnv(
  env: NodeJS.ProcessEnv = process.env,
): Pick<MessageBuilderOptions, keyof typeof MESSAGE_BUILDER_LIMIT_ENV> {
  return {
    maxToolResultChars: parsePositiveIntegerEnv(env[MESSAGE_BUILDER_LIMIT_ENV.maxToolResultChars]),
    maxTotalTextBytes: parsePositiveIntegerEnv(env[MESSAGE_BUILDER_LIMIT_ENV.maxTotalTextBytes]),
    minOutdatedRewriteBytes: parseNonNegativeLimitEnv(env[MESSAGE_BUILDER_LIMIT_ENV.minOutdatedRewriteBytes]),
  }
}

/** "infinity" and "disable" switch off what the limit starts. */
function parseNonNegativeLimitEnv(value: string | undefined): number | undefined {
  if (value === undefined) return undefined
  if (['infinity', 'disable'].includes(value.trim().toLowerCase())) return Infinity
  const limit = Number.parseInt(value, 10)
  return Number.isFinite(limit) && limit >= 0 ? limit : undefined
}

function parsePositiveIntegerEnv(value = ''): number | undefined {
  return /^\d+$/.test(value.trim()) && Number(value) > 0 ? Number(value) : undefined
}

function normalizePositiveLimit(value: number | undefined, fallback: number): number {
  return value !== undefined && value > 0 ? value : fallback
}

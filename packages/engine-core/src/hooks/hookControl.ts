import type { BeforeToolControl } from '@loomdesk/engine-agents'
import { formatError, isRecord, TRUNCATE_MARKER_DEFAULT, truncateMiddleByChars } from '@loomdesk/engine-shared'

/** How much a hook may tell an agent at once. */
const MAX_CONTEXT_CHARS = 20_000

/**
 * Finds the answer in the output of a hook: the last line that begins with "HOOK_CONTROL", or else all of it, if it is JSON.
 * Only a marked line that does not parse is an error.
 */
export function parseStdout(output: string): { parsedJson?: unknown; parseError?: string } {
  const lines = output.split('\n').map((line) => line.trim())
  const controls = lines.filter((line) => line.startsWith('HOOK_CONTROL\t'))
  const candidate = controls.at(-1)?.slice('HOOK_CONTROL\t'.length) ?? output.trim()
  if (candidate === '') return {}
  try {
    return { parsedJson: JSON.parse(candidate) }
  } catch (error) {
    return controls.length > 0 ? { parseError: formatError(error) } : {}
  }
}

/** What a hook answers, and what was wrong with its words. */
export function readHookAnswer(output: string): { control?: BeforeToolControl; error?: string } {
  const { parsedJson, parseError } = parseStdout(output)
  const control = parseHookControl(parsedJson)
  return { ...(control && { control }), ...(parseError !== undefined && { error: `HOOK_CONTROL: ${parseError}` }) }
}

/** Takes over what has the right type. */
export function parseHookControl(value: unknown): BeforeToolControl | undefined {
  if (!isRecord(value)) return undefined
  const { cancel, review, context, contextModification, errorMessage, appendMessages } = value
  const text = [context, contextModification, errorMessage].find((field) => typeof field === 'string')
  return {
    ...(typeof cancel === 'boolean' && { cancel }),
    ...(typeof review === 'boolean' && { review }),
    ...(text !== undefined && { context: shortenContext(text) }),
    ...('overrideInput' in value && { overrideInput: value.overrideInput }),
    ...(Array.isArray(appendMessages) && { appendMessages }),
  }
}

export function shortenContext(text: string): string {
  return truncateMiddleByChars(text, MAX_CONTEXT_CHARS, TRUNCATE_MARKER_DEFAULT)
}

/** What several hooks say together, in their order. */
export function mergeHookControls(
  current: BeforeToolControl | undefined,
  next: BeforeToolControl | undefined,
): BeforeToolControl | undefined {
  if (!next || !current) return next ?? current
  const context = [current.context, next.context].filter(Boolean).join('\n')
  const appendMessages = [...(current.appendMessages ?? []), ...(next.appendMessages ?? [])]
  return {
    ...((current.cancel || next.cancel) && { cancel: true }),
    ...((current.review || next.review) && { review: true }),
    ...(context && { context }),
    ...('overrideInput' in current && { overrideInput: current.overrideInput }),
    ...('overrideInput' in next && { overrideInput: next.overrideInput }),
    ...(appendMessages.length > 0 && { appendMessages }),
  }
}

import { createTextRedactor } from '@loomdesk/engine-core/artifacts'

const MAX_TEXT = 3_000
const MAX_OUTPUT = 100_000

/** What an agent reads of other programs' sessions: without the person's secrets, and never so much that it fills its context. */
export function toToolResult(value: unknown, secrets: readonly string[]): string {
  const redact = createTextRedactor(secrets)
  const json = JSON.stringify(value, (_, part: unknown) => (typeof part === 'string' ? cutText(redact(part)) : part))
  return json.length <= MAX_OUTPUT
    ? json
    : JSON.stringify({ preview: json.slice(0, MAX_OUTPUT - 100), truncated: true })
}

function cutText(text: string): string {
  return text.length <= MAX_TEXT ? text : `${text.slice(0, MAX_TEXT)} [text truncated]`
}

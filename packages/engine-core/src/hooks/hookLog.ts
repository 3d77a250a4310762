import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { createSecretMask } from '@loomdesk/engine-shared'

const HOOK_LOG_MAX_STRING = 4_000
const HOOK_LOG_MAX_BYTES = 10 * 1024 * 1024

/** Takes secrets out of what a hook has said. */
export const sanitizeHookLog = createSecretMask('authorization|api[_-]?key|token|password|secret', '[REDACTED]')

/** Adds a line to the log of hooks. One older log is kept beside it. */
export function appendHookLogEntry(path: string, entry: Record<string, unknown>): void {
  const line = `${JSON.stringify(entry, (_, value: unknown) => (typeof value === 'string' ? shorten(sanitizeHookLog(value)) : value))}\n`
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0
  if (size > 0 && size + Buffer.byteLength(line) > HOOK_LOG_MAX_BYTES) renameSync(path, `${path}.1`)
  appendFileSync(path, line, { mode: 0o600 })
}

function shorten(text: string): string {
  if (text.length <= HOOK_LOG_MAX_STRING) return text
  return `${text.slice(0, HOOK_LOG_MAX_STRING)}… [${text.length} chars]`
}

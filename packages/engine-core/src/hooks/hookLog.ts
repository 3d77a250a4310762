import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { createSecretMask, type EngineLogger, leveledLog } from '@loomdesk/engine-shared'

const HOOK_LOG_MAX_STRING = 4_000
const HOOK_LOG_MAX_BYTES = 10 * 1024 * 1024

/** Takes secrets out of what a hook has said. */
export const sanitizeHookLog = createSecretMask('authorization|api[_-]?key|token|password|secret', '[REDACTED]')

interface HookLog {
  dataDir: string
  /** Told when the log cannot be written. */
  logger?: EngineLogger | undefined
}

/** Adds a line to the log of hooks in the data directory. One older log is kept beside it. */
export function appendHookLogEntry({ dataDir, logger }: HookLog, entry: object): void {
  try {
    append(dataDir, entry)
  } catch (error) {
    leveledLog(logger, 'warn', 'The log of hooks could not be written', { err: error })
  }
}

function append(dataDir: string, entry: object): void {
  const path = process.env.TARVO_HOOKS_LOG_PATH?.trim() || join(dataDir, 'logs', 'hooks.jsonl')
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

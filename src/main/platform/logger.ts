// The log of the main process: one JSON object a line in `logs/app.log` of the data directory.

import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { type EngineLogger, isRecord } from '@loomdesk/engine-shared'
import { hasErrorCode, readJsonInPlace } from '@loomdesk/engine-shared/storage'
import { logLevel } from '@loomdesk/ipc/areas/system'
import { getDataPath } from '../dataDir/index.ts'

const severity = { debug: 0, info: 1, warn: 2, error: 3 }

export type LogSeverity = keyof typeof severity

const MAX_DEPTH = 8

/** Weeks of ordinary work. */
const MAX_FILE_BYTES = 20 * 1024 * 1024

// Libraries hang whole requests on their errors, with the keys in their headers. Only these fields reach the log.
const errorFields = ['name', 'message', 'stack', 'code', 'cause']

let threshold: LogSeverity = 'info'

/** Each call returns when its line is in the file, so that the last words before an exit are kept. */
export const logger = {
  debug: (context: object, message: string) => write('debug', context, message),
  info: (context: object, message: string) => write('info', context, message),
  warn: (context: object, message: string) => write('warn', context, message),
  error: (context: object, message: string) => write('error', context, message),
  isLevelEnabled: (level: LogSeverity) => severity[level] >= severity[threshold],
}

export type Logger = typeof logger

/** Lets the engine write into the application's log. */
export function toEngineLogger(log: Logger): EngineLogger {
  return {
    debug: (message, metadata = {}) => log.debug(metadata, message),
    log: (message, metadata = {}) => log[metadata.severity === 'warn' ? 'warn' : 'info'](metadata, message),
    error: (message, metadata = {}) => log.error(metadata, message),
  }
}

threshold = chooseLevel()

function chooseLevel(): LogSeverity {
  try {
    const chosen = process.env.LOOMDESK_LOG_LEVEL || readStoredLevel()
    if (typeof chosen === 'string' && Object.hasOwn(severity, chosen)) return chosen as LogSeverity
    if (chosen) logger.warn({ logLevel: chosen }, 'Unknown log level; "info" is used')
  } catch (error) {
    // The log is needed most when the configuration is unusable.
    logger.error({ err: error }, 'The configuration cannot be read')
    process.emitWarning(`The configuration cannot be read: ${String(error)}`)
  }
  return 'info'
}

/** Reads the level, and leaves a damaged file to the store of the settings, which tells the person. */
function readStoredLevel(): unknown {
  const reading = readJsonInPlace(getDataPath('config.json'), isRecord)
  return reading.state === 'read' && isRecord(reading.value) ? reading.value[logLevel.key] : undefined
}

function write(level: LogSeverity, context: object, message: string): void {
  if (!logger.isLevelEnabled(level)) return
  const entry = { level, time: new Date().toISOString(), pid: process.pid, msg: message }
  const fields = context instanceof Error ? { err: context } : context
  const line = JSON.stringify({ ...entry, ...pick(fields, Object.keys(fields), [fields]), ...entry })
  try {
    appendLine(getDataPath('logs', 'app.log'), `${line}\n`)
  } catch {
    // On a full disk, reporting a failure must not become one.
    console.error(line)
  }
}

function appendLine(file: string, line: string): void {
  try {
    if ((statSync(file, { throwIfNoEntry: false })?.size ?? 0) > MAX_FILE_BYTES) setAside(file)
    appendFileSync(file, line)
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) throw error
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
    appendFileSync(file, line)
  }
}

/** Keeps the last full log, in place of the one before. */
function setAside(file: string): void {
  try {
    renameSync(file, `${file}.old`)
  } catch {
    // On Windows somebody may have it open. Then it grows until the next entry.
  }
}

/** Turns any value into one that JSON can hold. `around` are the objects that it lies in. */
function toPlain(value: unknown, around: readonly object[], partOfError: boolean): unknown {
  if (typeof value === 'bigint') return String(value)
  if (typeof value !== 'object' || value === null) return value
  if (around.includes(value)) return '[circular]'
  if (around.length > MAX_DEPTH) return '[nested too deeply]'
  if (ArrayBuffer.isView(value)) return `[${value.byteLength} bytes]`

  const within = [...around, value]
  if (partOfError || value instanceof Error) return pick(value, errorFields, within, true)
  if (Array.isArray(value)) return value.map((item) => toPlain(item, within, false))
  if ('toJSON' in value && typeof value.toJSON === 'function') return toPlain(value.toJSON(), within, false)
  return pick(value, Object.keys(value), within)
}

function pick(value: object, keys: readonly string[], within: readonly object[], partOfError = false): object {
  const read = (key: string) => {
    try {
      return toPlain(Reflect.get(value, key), within, partOfError)
    } catch {
      return '[unreadable]'
    }
  }
  return Object.fromEntries(keys.map((key) => [key, read(key)]))
}

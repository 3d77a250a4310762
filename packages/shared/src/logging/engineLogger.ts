/** Where the engine writes its log. The host hands it in, and leaves out the levels that it does not want. */
export interface EngineLogger {
  debug?(message: string, metadata?: Record<string, unknown>): void
  log?(message: string, metadata?: Record<string, unknown>): void
  /** What many loggers have in place of `log`. */
  info?(message: string, metadata?: Record<string, unknown>): void
  error?(message: string, metadata?: Record<string, unknown>): void
}

export type LogLevel = 'debug' | 'info' | 'warn' | 'error'

/** Writes one line at a level, on whichever methods the logger has. A log that fails ends no work. */
export function leveledLog(
  logger: EngineLogger | undefined,
  level: LogLevel,
  message: string,
  metadata?: Record<string, unknown>,
): void {
  const leveled = { ...metadata, severity: level }
  try {
    if (level === 'debug') logger?.debug?.(message, metadata)
    else if (level === 'error' && logger?.error) logger.error(message, metadata)
    else if (logger?.log) logger.log(message, leveled)
    else logger?.info?.(message, leveled)
  } catch {
    // Where would it be told?
  }
}

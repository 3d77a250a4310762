/** Where the engine writes its log. The host hands it in. */
export interface EngineLogger {
  debug(message: string, metadata?: Record<string, unknown>): void
  log(message: string, metadata?: Record<string, unknown>): void
  error?(message: string, metadata?: Record<string, unknown>): void
}

export type LogLevel = 'debug' | 'info' | 'warn' | 'error'

/** Writes one line at a level, on whichever methods the logger has. */
export function leveledLog(
  logger: EngineLogger | undefined,
  level: LogLevel,
  message: string,
  metadata?: Record<string, unknown>,
): void {
  if (!logger) return
  if (level === 'debug') logger.debug(message, metadata)
  else if (level === 'error' && logger.error) logger.error(message, metadata)
  else logger.log(message, { ...metadata, severity: level })
}

import { join } from 'node:path'
import { type EngineLogger, formatError, leveledLog, type TelemetryService } from '@loomdesk/engine-shared'
import { GlobalSettingsFile } from '../settings/index.ts'
import { EngineTelemetry } from './engineTelemetry.ts'
import { TelemetryLoggerSink } from './telemetryLoggerSink.ts'

interface TelemetryOptions {
  /** That of the engine. Its "global-settings.json" says whether the person refuses reports, from that moment on. */
  dataDir: string
  logger: EngineLogger
}

/** Reports what the engine does into a log. Nothing leaves the machine. */
export function openTelemetry({ dataDir, logger }: TelemetryOptions): TelemetryService {
  const settings = new GlobalSettingsFile(join(dataDir, 'global-settings.json'))
  let hasWarned = false
  const enabled = () => {
    try {
      return settings.read().telemetryOptOut !== true
    } catch (error) {
      // Without readable settings, the person's choice is unknown, so nothing is reported.
      if (!hasWarned) leveledLog(logger, 'warn', 'There are no reports.', { error: formatError(error) })
      hasWarned = true
      return false
    }
  }
  return new EngineTelemetry(new TelemetryLoggerSink({ logger, enabled }))
}

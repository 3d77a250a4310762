import { withoutUndefined } from '@loomdesk/engine-shared'
import type { TelemetryEvent, TelemetryProperties, TelemetryService } from '@loomdesk/engine-shared'
import type { TelemetryLoggerSink } from './telemetryLoggerSink.ts'

/** Hands the engine's reports to a sink, each with the id of the installation and what all reports have in common. */
export class EngineTelemetry implements TelemetryService {
  readonly #sink: Pick<TelemetryLoggerSink, 'emit' | 'emitRequired'>
  #distinctId: string | undefined
  #commonProperties: TelemetryProperties = {}

  constructor(sink: Pick<TelemetryLoggerSink, 'emit' | 'emitRequired'>) {
    this.#sink = sink
  }

  capture({ event, properties, correlation, isRequired }: TelemetryEvent): void {
    const all = { distinctId: this.#distinctId, ...this.#commonProperties, ...correlation, ...properties }
    if (isRequired) this.#sink.emitRequired(event, withoutUndefined(all))
    else this.#sink.emit(event, withoutUndefined(all))
  }

  setDistinctId(id: string): void {
    this.#distinctId = id
  }

  updateCommonProperties(properties: TelemetryProperties): void {
    this.#commonProperties = properties
  }
}

import { type EngineLogger, sanitizeTelemetryProperties, type TelemetryProperties } from '@loomdesk/engine-shared'

interface TelemetryLoggerSinkOptions {
  name?: string
  logger?: Pick<EngineLogger, 'debug' | 'log'>
  /** A function is asked each time. */
  enabled?: boolean | (() => boolean)
}

interface Metric {
  name: string
  value: number
  attributes?: TelemetryProperties
  description?: string
  /** Written even when the sink is off. */
  required?: boolean
}

/** Writes telemetry into the engine's log, bounded and without secrets. */
export class TelemetryLoggerSink {
  readonly name: string
  readonly #logger: TelemetryLoggerSinkOptions['logger']
  readonly #enabled: boolean | (() => boolean)

  constructor({ name = 'TelemetryLoggerSink', logger, enabled = true }: TelemetryLoggerSinkOptions) {
    this.name = name
    this.#logger = logger
    this.#enabled = enabled
  }

  isEnabled(): boolean {
    return typeof this.#enabled === 'function' ? this.#enabled() : this.#enabled
  }

  emit(event: string, properties?: TelemetryProperties): void {
    if (!this.#logger || !this.isEnabled()) return
    this.#logger.log?.('telemetry.event', this.#describe(event, properties))
  }

  /** Writes the event whether or not the sink is on. */
  emitRequired(event: string, properties?: TelemetryProperties): void {
    this.#logger?.log?.('telemetry.required_event', { severity: 'warn', ...this.#describe(event, properties) })
  }

  recordCounter(metric: Metric): void {
    this.#record('counter', metric)
  }

  recordHistogram(metric: Metric): void {
    this.#record('histogram', metric)
  }

  recordGauge(metric: Metric): void {
    this.#record('gauge', metric)
  }

  /** Nothing waits: each line is with the logger when the call returns. */
  async flush(): Promise<void> {}

  async dispose(): Promise<void> {}

  #describe(event: string, properties?: TelemetryProperties) {
    return { telemetrySink: this.name, event, properties: sanitizeTelemetryProperties(properties) }
  }

  #record(instrument: string, { name, value, attributes, description, required }: Metric): void {
    if (!this.#logger || (required !== true && !this.isEnabled())) return
    const metric = { instrument, name, value, attributes: sanitizeTelemetryProperties(attributes), description }
    this.#logger.debug?.('telemetry.metric', { telemetrySink: this.name, ...metric, required: required === true })
  }
}

/*
 * Passes session events on to subscribers, and sends failures that do not stop the host to the log
 * and to telemetry. The two meet in `subscribe`: when a listener fails, the failure ends up in
 * `warn`. Logger and telemetry are both optional, and events flow without them.
 */
import {
  captureSdkError,
  type CoreSessionEvent,
  type EngineLogger,
  formatError,
  leveledLog,
  type TelemetryProperties,
  type TelemetryService,
} from '@loomdesk/engine-shared'
import { type CoreSessionEventListener, RuntimeHostEventBus, type SubscribeOptions } from '../sessions/index.ts'
import { notify } from './notify.ts'

interface HostReportsOptions {
  logger?: EngineLogger
  telemetry?: TelemetryService
}

/** What the host tells: events to its subscribers, and failures that it lives with to the log. */
export class HostReports {
  readonly #events = new RuntimeHostEventBus()
  readonly #options: HostReportsOptions

  constructor(options: HostReportsOptions) {
    this.#options = options
  }

  subscribe(listener: CoreSessionEventListener, options?: SubscribeOptions): () => void {
    // The bus gets this wrapper instead of the listener, so that a failure is reported with the
    // session and the event type it belongs to.
    const follow: CoreSessionEventListener = (event) =>
      notify(listener, event, (error) => {
        const { sessionId } = event.payload
        this.warn('session.emit_event', 'A subscriber of the engine failed', error, { sessionId, type: event.type })
      })
    return this.#events.subscribe(follow, options)
  }

  wantsSnapshots(sessionId: string): boolean {
    return this.#events.wantsSnapshots(sessionId)
  }

  emit(event: CoreSessionEvent): void {
    this.#events.emit(event)
  }

  /** Tells telemetry what has happened to a session. */
  capture(event: string, sessionId: string): void {
    // Does nothing without a telemetry service.
    this.#options.telemetry?.capture({ event, properties: { sessionId }, correlation: { sessionId } })
  }

  /**
   * The log gets the error as formatted text, telemetry gets the error itself, and both get the
   * same context. Nothing is thrown on to the caller here.
   */
  warn(operation: string, message: string, error: unknown, context: TelemetryProperties): void {
    const { logger, telemetry } = this.#options
    leveledLog(logger, 'warn', message, { ...context, error: formatError(error) })
    captureSdkError(telemetry, { component: 'core', operation, error, severity: 'warn', handled: true, context })
  }
}

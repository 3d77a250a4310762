import type { TarvoCore } from '@loomdesk/engine-core'

/** What the sessions ask of the engine. */
export type SessionEngine = Pick<
  TarvoCore,
  'delete' | 'pendingPrompts' | 'readMessages' | 'send' | 'start' | 'stop' | 'subscribe' | 'updateSessionModel'
>

/** Stands for the engine, which comes up after the services that use it. */
export class EnginePort {
  #engine: SessionEngine | undefined

  connect(engine: SessionEngine): void {
    this.#engine = engine
  }

  get engine(): SessionEngine {
    if (!this.#engine) throw new Error('The agent engine has not started.')
    return this.#engine
  }
}

import type { Place } from './place.ts'

/**
 * Work with a life of its own. It begins in one run of the application, which is killed, and has to come to a good end in a
 * later one.
 */
export interface Undertaking {
  /** Sessions that nobody else may disturb until it has ended. */
  readonly sessionIds: readonly string[]
  begin(place: Place): Promise<void>
  /** What a person does about it meanwhile, perhaps before it has quite begun. */
  disturb?(place: Place, random: () => number): Promise<unknown>
  /** After the application was killed, and before it starts again. */
  whileClosed?(): void
  /** Waits for its end, and answers what has become of it against all expectation. The application was killed, or has quit. */
  finish(place: Place, hasQuit: boolean): Promise<string[]>
  dispose?(): Promise<void>
}

/*
 * It picks at random which long-lived piece of work to begin, or to disturb if one of that kind is
 * already under way. The set of begun undertakings is what the other methods go through, until
 * dispose empties it and each kind can begin anew.
 */
import { AutomationRuns } from './automationRuns.ts'
import { BrowserVisit } from './browserVisit.ts'
import { ModelDownload } from './modelDownload.ts'
import type { Place } from './place.ts'
import { RecoveryKey } from './recoveryKey.ts'
import { SelfDrivenPlan } from './selfDrivenPlan.ts'
import { TeamPlan } from './teamPlan.ts'
import type { Undertaking } from './undertaking.ts'
import { WorkflowRun } from './workflowRun.ts'

const KINDS = [AutomationRuns, ModelDownload, RecoveryKey, SelfDrivenPlan, TeamPlan, WorkflowRun]

/** One of each kind at most, from one start of the application to the next. */
export class Undertakings {
  readonly #random: () => number
  readonly #begun = new Set<Undertaking>()

  constructor(random: () => number) {
    this.#random = random
  }

  async beginOrDisturb(place: Place, hasBrowser: boolean): Promise<void> {
    const kinds = hasBrowser ? [BrowserVisit, ...KINDS] : KINDS
    // A random value of 0.5 with six kinds gives index 3, SelfDrivenPlan; with the browser in
    // front, index 3 is RecoveryKey.
    const Kind = kinds[Math.floor(this.#random() * kinds.length)]!
    const known = [...this.#begun].find((undertaking) => undertaking instanceof Kind)
    if (known) {
      await known.disturb?.(place, this.#random)
      return
    }
    const undertaking = new Kind()
    // It is remembered before begin is awaited, so that one whose beginning is cut off by a kill
    // is still finished and disposed of.
    this.#begun.add(undertaking)
    await undertaking.begin(place)
  }

  /** Those that nobody else may disturb. */
  listSessions(): string[] {
    return [...this.#begun].flatMap(({ sessionIds }) => sessionIds)
  }

  goOnWhileClosed(): void {
    for (const undertaking of this.#begun) undertaking.whileClosed?.()
  }

  async finish(place: Place, hasQuit: boolean): Promise<string[]> {
    const faults = await Promise.all([...this.#begun].map((undertaking) => undertaking.finish(place, hasQuit)))
    await this.dispose()
    return faults.flat()
  }

  async dispose(): Promise<void> {
    for (const undertaking of this.#begun) await undertaking.dispose?.()
    this.#begun.clear()
  }
}

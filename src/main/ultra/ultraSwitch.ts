import { localizedError } from '@loomdesk/ipc'
import type { SessionManager } from '../sessions/index.ts'

interface Needs {
  sessions: Pick<SessionManager, 'access' | 'activity' | 'changes' | 'store'>
  /** Whether agents have begun tasks that they finish by themselves. */
  isFinishing(sessionId: string): boolean
  /** Starts the work on the tasks under the new setting. */
  goOn(sessionId: string): void
}

/** Switches the work of several agents on and off. What runs meanwhile ends as it began. */
export class UltraSwitch {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async setUltraMode(sessionId: string, enabled: boolean): Promise<void> {
    const { access, changes, store } = this.#needs.sessions
    const isSwitched = await access.change(sessionId, async () => {
      const { metadata, ultraMode = false, ultraModePendiente } = store.requireRecord(sessionId)
      if (enabled && typeof metadata?.doverOvoderSourceSessionId === 'string') {
        throw localizedError('DOVEROVODER_READ_ONLY', 'ultraRefusal.onlyReviews')
      }
      if (enabled === (ultraModePendiente ?? ultraMode)) return false
      changes.set(sessionId, { ultraModePendiente: enabled === ultraMode ? undefined : enabled })
      return this.applyPending(sessionId)
    })
    if (isSwitched) this.#needs.goOn(sessionId)
  }

  async setRaridAzevu(sessionId: string, enabled: boolean): Promise<void> {
    const { access, changes, store } = this.#needs.sessions
    await access.change(sessionId, async () => {
      const { ultraMode, ultraModePendiente = ultraMode } = store.requireRecord(sessionId)
      if (enabled && !ultraModePendiente) {
        throw localizedError('Enable Ultradesk before RaridAzevu.', 'ultraRefusal.ultradeskFirst')
      }
      changes.set(sessionId, { raridAzevu: enabled })
    })
  }

  /** Does what was chosen while something ran, once nothing does. Answers whether it has. */
  applyPending(sessionId: string): boolean {
    const { activity, changes, store } = this.#needs.sessions
    const { ultraModePendiente } = store.rawRecord(sessionId) ?? {}
    if (ultraModePendiente === undefined || activity.isBusy(sessionId)) return false
    if (!ultraModePendiente && this.#needs.isFinishing(sessionId)) return false
    changes.update(sessionId, () => ({ ultraMode: ultraModePendiente, ultraModePendiente: undefined }))
    return true
  }
}

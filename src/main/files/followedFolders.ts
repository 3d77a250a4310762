import type { FilesChange } from '@loomdesk/ipc/areas/fs'
import type { Events } from '../ipc/index.ts'
import { watchFolder } from '../watch/index.ts'

interface Needs extends Pick<Events, 'broadcast' | 'onEvent'> {
  resolveCwd(sessionId: string): string
}

/** How many changes are told one by one. Nobody looks at more of them. */
const MAX_TOLD = 1000

/** Tells the interfaces what changes in the folders of the sessions that they show. */
export class FollowedFolders {
  readonly #needs: Needs
  /** The session that each device shows. */
  readonly #shown = new Map<string, string>()
  readonly #watches = new Map<string, { folder: string; stop: () => void }>()

  readonly #stopListening: () => void

  constructor(needs: Needs) {
    this.#needs = needs
    // A session may go on in another folder.
    this.#stopListening = needs.onEvent(({ kind, sessionId, payload }) => {
      if (kind !== 'session-state' || !this.#watches.has(sessionId)) return
      if (payload.state === 'closed') this.#end(sessionId)
      else if (payload.workspaceRoot !== undefined) this.#watch(sessionId)
    })
  }

  follow(deviceId: string, sessionId: string): void {
    this.#shown.set(deviceId, sessionId)
    const shown = new Set(this.#shown.values())
    for (const watched of this.#watches.keys()) if (!shown.has(watched)) this.#end(watched)
    this.#watch(sessionId)
  }

  dispose(): void {
    this.#stopListening()
    for (const sessionId of this.#watches.keys()) this.#end(sessionId)
  }

  #watch(sessionId: string): void {
    const folder = this.#needs.resolveCwd(sessionId)
    if (this.#watches.get(sessionId)?.folder === folder) return
    this.#end(sessionId)
    const stop = watchFolder(folder, (changes) => {
      const payload: FilesChange = { changes: changes.length > MAX_TOLD ? 'rescan' : changes }
      this.#needs.broadcast({ kind: 'files-changed', sessionId, payload })
    })
    this.#watches.set(sessionId, { folder, stop })
  }

  #end(sessionId: string): void {
    this.#watches.get(sessionId)?.stop()
    this.#watches.delete(sessionId)
  }
}

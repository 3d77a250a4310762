import type { FilesChange } from '@loomdesk/ipc/areas/fs'
import type { Events } from '../ipc/index.ts'
import { watchFolder } from '../watch/index.ts'

interface Needs extends Pick<Events, 'broadcast'> {
  resolveCwd(sessionId: string): string
}

/** Nobody looks at more of them one by one. */
const MAX_TOLD = 1000

/** Tells the interfaces what changes in the folders of the sessions that they show. */
export class FollowedFolders {
  readonly #needs: Needs
  /** The session that each device shows. */
  readonly #shown = new Map<string, string>()
  readonly #watches = new Map<string, { folder: string; stop: () => void }>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  follow(deviceId: string, sessionId: string): void {
    this.#shown.set(deviceId, sessionId)
    const folder = this.#needs.resolveCwd(sessionId)
    for (const [watched, watch] of this.#watches) {
      const isNeeded = [...this.#shown.values()].includes(watched)
      if (!isNeeded || (watched === sessionId && watch.folder !== folder)) this.#end(watched)
    }
    if (this.#watches.has(sessionId)) return
    const stop = watchFolder(folder, (changes) => {
      const payload: FilesChange = { changes: changes.length > MAX_TOLD ? 'rescan' : changes }
      this.#needs.broadcast({ kind: 'files-changed', sessionId, payload })
    })
    this.#watches.set(sessionId, { folder, stop })
  }

  dispose(): void {
    for (const sessionId of this.#watches.keys()) this.#end(sessionId)
  }

  #end(sessionId: string): void {
    this.#watches.get(sessionId)?.stop()
    this.#watches.delete(sessionId)
  }
}

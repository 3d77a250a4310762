import type { SessionMarkers } from './sessionMarkers.ts'
import type { SurfaceContext } from './surfaceOwner.ts'

/** Removes all that browsers have stored under a partition. */
export type ClearPartition = (partitionName: string) => void | Promise<void>

/** Remembers under which partitions the browsers of a session have stored cookies, until these are cleared. */
export class BrowserSurfaces {
  readonly #context: SurfaceContext
  readonly #markers: SessionMarkers

  constructor(context: SurfaceContext, markers: SessionMarkers) {
    this.#context = context
    this.#markers = markers
  }

  registerBrowser(sessionId: string, partitions: readonly string[]): void {
    const { owner } = this.#context
    this.#markers.changeRegistered(sessionId, (marker) => {
      this.#markers.assertOpen(marker, 'browser')
      const own = marker.browsers.find((entry) => entry.owner.token === owner.token)
      const others = marker.browsers.filter((entry) => entry !== own)
      const all = [...new Set([...(own?.partitions ?? []), ...partitions])].toSorted()
      return { ...marker, browsers: [...others, { owner, partitions: all }], browserCleanup: undefined }
    })
  }

  /** Whether that is certain: other data than these may have a session of that id. */
  wasDeleted(sessionId: string): boolean {
    return this.#markers.read(sessionId)?.deleted === true
  }

  /** Clears what browsers have stored. Without `clearPartition` it succeeds only when there is nothing to clear. */
  cleanupBrowsers(sessionId: string, clearPartition?: ClearPartition): Promise<void> {
    return this.#markers.cleanUp(sessionId, {
      kind: 'browser',
      prepare: ({ browserCertified, browsers }) => {
        const isForeign = browsers.some(({ owner }) => owner.token !== this.#context.owner.token)
        if (!clearPartition && (!browserCertified || isForeign)) {
          throw new Error(`Session ${sessionId} needs desktop browser cleanup.`)
        }
        const partitions = browsers.flatMap((browser) => browser.partitions)
        if (!browserCertified) partitions.push(`persist:browser-${sessionId}`)
        return new Set(partitions)
      },
      work: async (partitions) => {
        for (const partition of partitions) await clearPartition?.(partition)
      },
      finish: (marker) => ({ ...marker, browsers: [], browserCertified: true }),
    })
  }
}

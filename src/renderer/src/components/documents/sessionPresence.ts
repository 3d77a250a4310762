import { Store } from '../../store/index.ts'

interface PresenceNeeds {
  /** Looks whether the session has any. */
  look(sessionId: string): Promise<boolean>
  /** Calls back when that may have changed, for all sessions unless one is named. Answers a function that ends it. */
  follow(onChange: (sessionId?: string) => void): () => void
}

/** Knows which sessions have something to show. It looks when it is first asked about one. */
export function createSessionPresence({ look, follow }: PresenceNeeds) {
  /** What is known so far, by the session's id. */
  const known = new Store<Readonly<Record<string, boolean>>>({}, () =>
    follow((sessionId) => {
      if (sessionId === undefined) {
        asked.clear()
        // Components that still show a session request it again.
        known.set({ ...known.getState() })
      } else if (asked.has(sessionId)) void read(sessionId)
    }),
  )
  const asked = new Set<string>()

  async function read(sessionId: string): Promise<void> {
    const has = await look(sessionId)
    if (known.getState()[sessionId] !== has) known.set({ ...known.getState(), [sessionId]: has })
  }

  return {
    subscribe: known.subscribe,
    /** False until the first look has ended. */
    has(sessionId: string): boolean {
      if (!asked.has(sessionId)) {
        asked.add(sessionId)
        void read(sessionId)
      }
      return known.getState()[sessionId] ?? false
    },
  }
}

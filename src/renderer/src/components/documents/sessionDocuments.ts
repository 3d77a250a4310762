import { invoke, onEvent, Refusal } from '../../ipc/index.ts'
import { Store } from '../../store/index.ts'

/** Whether the sessions that somebody has asked about have documents, by their ids. */
const known = new Store<Readonly<Record<string, boolean>>>({}, () =>
  onEvent(({ kind, payload }) => {
    const sessionId = kind === 'documents-changed' ? payload.sessionId : undefined
    if (sessionId !== undefined && asked.has(sessionId)) void read(sessionId)
  }),
)
const asked = new Set<string>()

export const sessionDocuments = {
  subscribe: known.subscribe,
  /** False until they have been listed, which the first call begins. */
  has(sessionId: string): boolean {
    if (!asked.has(sessionId)) {
      asked.add(sessionId)
      void read(sessionId)
    }
    return known.getState()[sessionId] ?? false
  },
}

async function read(sessionId: string): Promise<void> {
  const has = await invoke('documents:list', { sessionId }).then(
    (entries) => entries.length > 0,
    // Whoever opens the list sees why there is none. Those of another machine are never here.
    (error: unknown) => !(error instanceof Refusal && error.code === 'sessionRefusal.elsewhere'),
  )
  if (known.getState()[sessionId] !== has) known.set({ ...known.getState(), [sessionId]: has })
}

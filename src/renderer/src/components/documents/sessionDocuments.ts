import { invoke, onEvent, Refusal } from '../../ipc/index.ts'
import { createSessionPresence } from './sessionPresence.ts'

/** Which sessions have documents. */
export const sessionDocuments = createSessionPresence({
  look: (sessionId) =>
    invoke('documents:list', { sessionId }).then(
      (entries) => entries.length > 0,
      // Whoever opens the list sees why there is none. Those of another machine are never here.
      (error: unknown) => !(error instanceof Refusal && error.code === 'sessionRefusal.elsewhere'),
    ),
  follow: (onChange) =>
    onEvent(({ kind, payload }) => {
      if (kind === 'documents-changed' && payload.sessionId !== undefined) onChange(payload.sessionId)
    }),
})

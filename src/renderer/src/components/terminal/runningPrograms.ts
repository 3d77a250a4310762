import { invoke, onEvent } from '../../ipc/index.ts'
import { SharedReading, storePerKey } from '../../store/index.ts'

/** What runs in the terminals of a session besides its shells. */
export const runningProgramsOf = storePerKey(
  (sessionId) =>
    new SharedReading({
      read: () => invoke('pty:listRunning', { sessionId }),
      follow: (onChange) =>
        onEvent((event) => {
          const isChange = event.kind === 'pty-program' || event.kind === 'pty-exit'
          if (isChange && event.sessionId === sessionId) onChange()
        }),
    }),
)

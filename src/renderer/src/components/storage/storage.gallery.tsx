/*
 * Supplies the gallery with made-up sessions and two examples: the whole section, fed by the
 * answers at the end, and the outcome of a deletion that partly failed. The answer to a deletion
 * reports success but leaves the entries alone, so the list stays the same there.
 */
import type { SessionStorageEntry } from '@loomdesk/ipc/areas/sessionStorage'
import type { Gallery } from '../../gallery/gallery.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { StorageOutcome } from './StorageOutcome.tsx'
import { StorageSection } from './StorageSection.tsx'

const MB = 1024 ** 2
/**
 * Derives every size from one number: 90 gives 45 MB each of transcript and artifacts, and 90
 * minutes of work. The given fields come last and override these.
 */
const entry = (sessionId: string, megabytes: number, fields: Partial<SessionStorageEntry> = {}) => ({
  sessionId,
  title: sessionId,
  transcriptBytes: (megabytes * MB) / 2,
  artifactBytes: (megabytes * MB) / 2,
  totalBytes: megabytes * MB,
  orphan: false,
  durationMs: megabytes * 60_000,
  truncated: false,
  ...fields,
})

/**
 * Makes 33 entries, largest first, which is more than the section shows at once. They include a
 * long title, a missing one and a truncated duration.
 */
const entries: SessionStorageEntry[] = [
  entry('Translate the whole website', 812, { truncated: true }),
  entry(
    'Find out why the receipts of customers with two addresses are sent to the first one and never to the other',
    90,
  ),
  entry('left', 31, { title: undefined, orphan: true, durationMs: 0 }),
  ...Array.from({ length: 30 }, (_, index) => entry(`Session ${index + 1}`, 30 - index)),
]

/**
 * The freed 87 MB are the 30, 29 and 28 MB of the first three numbered sessions.
 */
export default {
  title: 'Storage',
  examples: {
    Sessions: (
      <AppStoreProvider>
        <StorageSection />
      </AppStoreProvider>
    ),
    'After a deletion': (
      <StorageOutcome
        chosen={entries}
        deleted={['Session 1', 'Session 2', 'Session 3']}
        freedBytes={87 * MB}
        failures={[
          {
            sessionId: entries[0]!.sessionId,
            error: 'owned ⟦i18n:sessionRefusal.ownedElsewhere⟧',
            isPending: true,
          },
          { sessionId: entries[1]!.sessionId, error: 'ENOSPC: no space left on device, write', isPending: false },
        ]}
      />
    ),
  },
  answers: {
    'session:storageList': entries,
    'session:storageDelete': ({ sessionIds }) => ({ deleted: [...sessionIds], freedBytes: MB, failures: [] }),
  },
} satisfies Gallery

import type { PanelTarget } from '@loomdesk/ipc/areas/artifacts'
import { onEvent } from '../../ipc/index.ts'
import { Store, storePerKey } from '../../store/index.ts'
import { externalOwner } from '../documents/externalOwner.ts'

/** What agents open for the person, and what only the person opens. */
export type OpenTarget = PanelTarget | { kind: 'deliverable'; artifactId: string; name: string }

/** What is open in the panel of a session, or of a project without one. After a reload it begins with the list. */
export const openTargetOf = storePerKey((_owner) => new Store<OpenTarget | undefined>(undefined))

onEvent(({ kind, sessionId, payload }) => {
  if (kind !== 'session-state' || payload.state !== 'closed') return
  openTargetOf(sessionId).set(undefined)
  const files = externalOwner(sessionId, '')
  void import('../files/fileDrafts.ts')
    .then(({ deleteFileDraftsBelow }) => deleteFileDraftsBelow(files))
    .catch(() => {})
})

import { invoke } from '../../ipc/index.ts'
import { createSessionPresence } from '../documents/sessionPresence.ts'
import { followArtifacts } from './artifactFolder.ts'

/** Which sessions see any artifact, of their own or of their project. */
export const sessionArtifacts = createSessionPresence({
  look: (sessionId) =>
    invoke('artifacts:list', { sessionId }).then(
      ({ items }) => items.length > 0,
      // There is none where there is no folder, such as for a session of another machine.
      () => false,
    ),
  follow: followArtifacts,
})

import { invoke } from '../../ipc/index.ts'
import { joinStops } from '../../store/index.ts'
import { createSessionPresence } from '../documents/sessionPresence.ts'
import { followArtifacts } from './artifactFolder.ts'
import { followDeliverables } from './sessionDeliverables.ts'

/** Which sessions see any artifact, of their own or of their project, or something that their tools have kept. */
export const sessionArtifacts = createSessionPresence({
  async look(sessionId) {
    const found = await Promise.allSettled([
      // It fails where there is no folder, such as for a session of another machine.
      invoke('artifacts:list', { sessionId }).then(({ items }) => items),
      invoke('session:artifactList', { sessionId }),
    ])
    return found.some((answer) => answer.status === 'fulfilled' && answer.value.length > 0)
  },
  follow(onChange) {
    return joinStops([followArtifacts(() => onChange()), followDeliverables(onChange)])
  },
})

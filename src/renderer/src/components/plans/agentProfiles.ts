import type { ProfileListing } from '@loomdesk/ipc/areas/profile'
import { invoke } from '../../ipc/index.ts'
import { SharedReading, storePerKey, useStore } from '../../store/index.ts'

/** Without a session only those that every project has. */
const profilesOf = storePerKey(
  (sessionId) =>
    new SharedReading<ProfileListing>({
      read: () => invoke('profile:list', { sessionId: sessionId || undefined }),
      follow: followWindow,
    }),
)

/** The agents that can run tasks in a session's folder. Empty where they cannot be read, as on a phone's page. */
export function useAgentNames(sessionId = ''): readonly string[] {
  const { value } = useStore(profilesOf(sessionId))
  return value?.profiles.flatMap(({ name, shadowed }) => (shadowed ? [] : [name])) ?? []
}

/** People change the files of profiles elsewhere, too. */
function followWindow(onChange: () => void): () => void {
  window.addEventListener('focus', onChange)
  return () => window.removeEventListener('focus', onChange)
}

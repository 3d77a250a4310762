import type { ProfileListing } from '@loomdesk/ipc/areas/profile'
import { invoke, onEvent } from '../../ipc/index.ts'
import { joinStops, onReturn, SharedReading, storePerKey, useStore } from '../../store/index.ts'

/** The agents to which others can hand work in a session's folder. Without a session only those that every project has. */
export const profilesOf = storePerKey(
  (sessionId) =>
    new SharedReading<ProfileListing>({
      read: () => invoke('profile:list', { sessionId: sessionId || undefined }),
      follow: followProfiles,
    }),
)

/** The profiles of a folder in which no session works. */
const profilesIn = storePerKey(
  (folder) =>
    new SharedReading<ProfileListing>({ read: () => invoke('profile:list', { folder }), follow: followProfiles }),
)

/** The agents that can run tasks for the session, or in the folder. None where they cannot be read, as on a phone's page. */
export function useAgentNames(sessionId = '', folder?: string): readonly string[] {
  const { value } = useStore(folder === undefined ? profilesOf(sessionId) : profilesIn(folder))
  return value?.profiles.flatMap(({ name, shadowed }) => (shadowed ? [] : [name])) ?? []
}

/** Calls back when profiles may have changed: people edit the files elsewhere, and agents through the application. */
function followProfiles(onChange: () => void): () => void {
  return joinStops([onReturn(onChange), onEvent(({ kind }) => kind === 'profiles-changed' && onChange())])
}

import type { ProfileListing } from '@loomdesk/ipc/areas/profile'
import { invoke } from '../../ipc/index.ts'
import { onReturn, SharedReading, storePerKey, useStore } from '../../store/index.ts'

/** The agents to which others can hand work in a session's folder. Without a session only those that every project has. */
export const profilesOf = storePerKey(
  (sessionId) =>
    new SharedReading<ProfileListing>({
      read: () => invoke('profile:list', { sessionId: sessionId || undefined }),
      follow: onReturn,
    }),
)

/** Those that can run tasks. Empty where they cannot be read, as on a phone's page. */
export function useAgentNames(sessionId = ''): readonly string[] {
  const { value } = useStore(profilesOf(sessionId))
  return value?.profiles.flatMap(({ name, shadowed }) => (shadowed ? [] : [name])) ?? []
}

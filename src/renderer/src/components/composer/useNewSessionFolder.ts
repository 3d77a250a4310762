import { useEffect } from 'react'
import { samePath, useFolders } from '../folders/index.ts'
import { useSessions } from '../sessions/index.ts'
import { newSessionDraft, useNewSessionDraft } from './newSessionDraft.ts'

/**
 * Where the next session is to work: in the folder from which the person began or that they chose, else where they worked
 * last. `path` is absent when there is none yet.
 */
export function useNewSessionFolder(beganIn: string | undefined) {
  const { projectPath } = useNewSessionDraft()
  const { folders, loading } = useFolders()
  const sessions = useSessions()
  useEffect(() => {
    if (beganIn) newSessionDraft.set({ projectPath: beganIn })
  }, [beganIn])

  const lastUsed = sessions
    .filter((session) => folders.some(({ path }) => samePath(path, session.projectPath)))
    .toSorted((a, b) => b.updatedAt - a.updatedAt)[0]
  return { path: projectPath || lastUsed?.projectPath || folders[0]?.path, folders, loading }
}

import { useEffect, useState } from 'react'
import { samePath, useFolders } from '../folders/index.ts'
import { isAutomationRun, useSessions, useSessionsLoaded } from '../sessions/index.ts'
import { newSessionDraft, useNewSessionDraft } from './newSessionDraft.ts'

/**
 * Where the next session is to work: in the folder from which the person began or that they chose, else where they worked
 * last. `path` is absent when there is none yet.
 */
export function useNewSessionFolder(beganIn: string | undefined) {
  const { projectPath } = useNewSessionDraft()
  const { folders, loading, reload } = useFolders()
  const sessions = useSessions()
  const haveSessions = useSessionsLoaded()
  const [suggested, setSuggested] = useState<string>()
  useEffect(() => {
    if (beganIn) newSessionDraft.set({ projectPath: beganIn })
  }, [beganIn])

  // Nothing tells when a folder is removed from the disk.
  useEffect(() => void reload(), [reload])
  const there = folders.filter(({ isGone }) => !isGone)
  const lastUsed = sessions
    .filter((session) => !isAutomationRun(session) && there.some(({ path }) => samePath(path, session.projectPath)))
    .toSorted((a, b) => b.updatedAt - a.updatedAt)[0]
  const latest = lastUsed?.projectPath ?? there[0]?.path
  const isListed = suggested !== undefined && there.some(({ path }) => samePath(path, suggested))
  // The suggestion stays while it is listed: agents at work in other folders must not change where the message goes.
  if (haveSessions && !loading && !isListed && latest !== suggested) setSuggested(latest)
  return { path: projectPath || (isListed ? suggested : latest), folders, loading }
}

import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { isAutomationRun, useSelectedSession, useSessions } from '../sessions/index.ts'

/**
 * The conversation in which the person confirms what they change here: the one that they have selected. In that of a run
 * nobody is asked, so the last one of their own takes its place.
 */
export function useApprover(): SessionSummary | null {
  const selected = useSelectedSession()
  const sessions = useSessions()
  if (!selected || !isAutomationRun(selected)) return selected
  const [last] = sessions
    .filter((session) => !session.archived && !isAutomationRun(session))
    .toSorted((a, b) => b.updatedAt - a.updatedAt)
  return last ? { ...last, projectPath: selected.projectPath } : null
}

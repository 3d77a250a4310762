/*
 * Takes the approvals of a session's live run, shows the one that nextApproval puts first, and
 * hands the person's answer to a SessionChatStore bound to the same session.
 */
import { useMemo } from 'react'
import { invoke } from '../../ipc/index.ts'
import { folderNameOf } from '../folders/index.ts'
import { runOf, useLiveRun, useSession } from '../sessions/index.ts'
import { ApprovalCard } from './ApprovalCard.tsx'
import { SessionChatStore } from './sessionChatStore.ts'
import { nextApproval } from './timeline.ts'

/** The card that stands in the session's conversation. */
export function SessionApproval({ sessionId }: { sessionId: string }) {
  const approvals = useLiveRun(sessionId, (run) => run.approvals)
  const { projectPath } = useSession(sessionId) ?? {}
  // Built again only for another session, whose run it must act on.
  const store = useMemo(() => new SessionChatStore({ sessionId, invoke, run: runOf(sessionId) }), [sessionId])
  const [request] = nextApproval(approvals)
  if (!request) return null
  // Keyed by request, so the next one starts with fresh card state.
  return (
    <ApprovalCard
      key={request.id}
      request={request}
      project={projectPath && folderNameOf(projectPath)}
      onResolve={store.resolveApproval}
    />
  )
}

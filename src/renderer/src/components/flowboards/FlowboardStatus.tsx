import { useSession } from '../sessions/index.ts'
import { uiStatus } from '../sessions/sidebarStatus.ts'
import { StatusBullet } from '../sessions/StatusBullet.tsx'

/** How the conversation of a board stands, which has no line of its own. */
export function FlowboardStatus({ flowboardId, className }: { flowboardId: string; className?: string }) {
  const session = useSession(flowboardId)
  const status = session && uiStatus(session)
  return status && status !== 'stopped' && <StatusBullet status={status} className={className} />
}

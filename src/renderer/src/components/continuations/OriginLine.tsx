/*
 * Finds the session that another one comes from and shows one line about it. A continued
 * conversation takes precedence over a parent session. If the origin can be found and there is a
 * workbench, its title is a button that opens it; otherwise plain text stands in its place.
 */
import { CornerLeftUp } from 'lucide-react'
import { useContext } from 'react'
import { WorkbenchContext } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useSession } from '../sessions/index.ts'
import { Icon } from '../ui/index.ts'

/** Says from which conversation a session goes on, or whose agent has made it, and leads there. Nothing for any other one. */
export function OriginLine({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const workbench = useContext(WorkbenchContext)
  // An unknown session yields an empty object, so there is no origin and nothing is drawn.
  const { handoff, marks, parentSessionId } = useSession(sessionId) ?? {}
  const continuedId = handoff?.fromSessionId ?? marks?.continues
  const originId = continuedId ?? parentSessionId
  // A hook has to run in every render, so this one stands before the early return and is called
  // even without an origin.
  const origin = useSession(originId ?? '')
  if (!originId) return null
  const relation = t(continuedId ? 'continuation.continues' : 'continuation.madeBy')
  // Needed only without a handoff, which brings the title of its origin along and can name it even
  // when that session is not found.
  const isGone = t(continuedId ? 'continuation.continuesGone' : 'continuation.madeByGone')
  return (
    <p className="flex min-w-0 items-center gap-1.5 pb-4 text-secondary text-muted">
      <Icon icon={CornerLeftUp} size="sm" className="text-subtle" />
      {origin && workbench ? (
        <>
          <span className="shrink-0">{relation}</span>
          <button
            type="button"
            className="focus-ring touch-target min-w-0 truncate rounded-control text-fg underline decoration-border-strong underline-offset-3 hover:decoration-fg"
            onClick={() => workbench.openSession(originId)}
          >
            {origin.title}
          </button>
        </>
      ) : (
        <span>{handoff ? `${relation} ${handoff.fromTitle}` : isGone}</span>
      )}
    </p>
  )
}

import { CornerLeftUp } from 'lucide-react'
import { useContext } from 'react'
import { WorkbenchContext } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useSession } from '../sessions/index.ts'
import { Icon } from '../ui/index.ts'

/** Says which conversation a session goes on from, and leads there. Nothing for one that began by itself. */
export function OriginLine({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const workbench = useContext(WorkbenchContext)
  const { handoff, marks } = useSession(sessionId) ?? {}
  const originId = handoff?.fromSessionId ?? marks?.continues
  const origin = useSession(originId ?? '')
  if (!originId) return null
  return (
    <p className="flex min-w-0 items-center gap-1.5 pb-4 text-secondary text-muted">
      <Icon icon={CornerLeftUp} size="sm" className="text-subtle" />
      {origin && workbench ? (
        <>
          <span className="shrink-0">{t('continuation.continues')}</span>
          <button
            type="button"
            className="focus-ring touch-target min-w-0 truncate rounded-control text-fg underline decoration-border-strong underline-offset-3 hover:decoration-fg"
            onClick={() => workbench.openSession(originId)}
          >
            {origin.title}
          </button>
        </>
      ) : (
        <span>{handoff ? `${t('continuation.continues')} ${handoff.fromTitle}` : t('continuation.continuesGone')}</span>
      )}
    </p>
  )
}

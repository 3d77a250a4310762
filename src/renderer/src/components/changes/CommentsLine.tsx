/*
 * Shows how many comments wait, with a button that leads to the changes.
 */
import { useWorkbench, type ComposerPlace } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { Button, NoticeLine } from '../ui/index.ts'
import { commentsOf, isWaiting } from './commentsOf.ts'
import { showChanges } from './showChanges.ts'

/** Tells that the next message takes comments along. */
export function CommentsLine({ sessionId }: ComposerPlace) {
  // Hooks can't be called conditionally, so the reading of the store, which needs a session, lies
  // in a component of its own. Without a session this gives false, which React draws as nothing.
  return sessionId !== undefined && <WaitingComments sessionId={sessionId} />
}

function WaitingComments({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const workbench = useWorkbench()
  const { value: comments = [] } = useStore(commentsOf(sessionId))
  // Of three comments with one sent, two count.
  const count = comments.filter(isWaiting).length
  if (count === 0) return null
  return (
    <NoticeLine
      action={
        <Button size="sm" variant="secondary" onClick={() => showChanges(workbench, sessionId)}>
          {t('changes.show')}
        </Button>
      }
    >
      {t('changes.commentsWait', { count })}
    </NoticeLine>
  )
}

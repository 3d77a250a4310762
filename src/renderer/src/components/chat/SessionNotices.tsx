/*
 * Gathers the conditions that concern a whole session into one strip: read errors, damaged paths,
 * a missing folder, a reached spending limit and the archived state. Session data comes from the
 * sessions store, while the state of the folder and the damaged paths come from the parent, which
 * is asked through onLookAgain to check again. Raising the limit and restoring go out as calls
 * whose failures are passed to tellFailure, and the strip itself changes only when new session
 * data arrives.
 */
import { useContext, useEffect, useEffectEvent, useRef } from 'react'
import { WorkbenchContext } from '../../contributions/index.ts'
import { formatUsd } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useOrganizationId } from '../account/index.ts'
import { sessionActions, useSession, useSessionsError } from '../sessions/index.ts'
import { Button, InlineError } from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { ChangeFolderDialog } from '../worktrees/ChangeFolderDialog.tsx'

interface SessionNoticesProps {
  sessionId: string
  isFolderGone: boolean
  damagedPaths: readonly string[]
  onLookAgain(): Promise<void>
}

/** What concerns the session as a whole. */
export function SessionNotices({ sessionId, isFolderGone, damagedPaths, onLookAgain }: SessionNoticesProps) {
  const { t } = useTranslation()
  const sessionsError = useSessionsError()
  const { error: organizationError, isOffline } = useOrganizationId()
  // Being offline is no reason for an error here, so the organization's error is dropped then.
  // Null means no error, and is filtered out.
  const errors = [sessionsError, isOffline ? null : organizationError].filter((error) => error !== null)
  const workbench = useContext(WorkbenchContext)
  const session = useSession(sessionId)
  const { archived: isArchived, workspaceRoot: folder, spendLimitUsd: limit, spentUsd = 0 } = session ?? {}
  // As an effect event it calls the latest onLookAgain without being a dependency, so a new
  // callback from the parent does not run the effect again.
  const lookAgain = useEffectEvent(onLookAgain)
  // Starts as the present folder, so mounting asks for no second look. Undefined means the session
  // was not known yet: going from undefined to /a is silent, from /a to /b looks again.
  const lookedAt = useRef(folder)
  useEffect(() => {
    // The session has moved to another folder.
    if (lookedAt.current !== undefined && lookedAt.current !== folder) void lookAgain()
    // Must come after the comparison, which would otherwise find no difference.
    lookedAt.current = folder
  }, [folder])
  // At the limit, the agent does not go on by itself either when something ends in the background.
  const isLimitReached = limit !== undefined && spentUsd >= limit
  // Three times 0.1 would be 0.30000000000000004.
  const nextLimit = isLimitReached ? Number((limit * (Math.floor(spentUsd / limit) + 1)).toPrecision(12)) : 0
  // Receives the next multiple of the limit that lies above the spending: with a limit of 5 and 12
  // spent, floor(2.4) + 1 is 3, which gives 15. At exactly 5 spent it gives 10.
  const raiseLimit = (spendLimitUsd: number) =>
    tellFailure(invoke('session:setSpendLimit', { sessionId, spendLimitUsd }), t('chat.limitNotRaised'))
  const restore = () => tellFailure(sessionActions.setArchived(sessionId, false), t('chat.restoreFailed'))
  const hasErrors = errors.length > 0 || damagedPaths.length > 0
  // Leaves only after the hooks above, which React needs in the same order on each render.
  if (!hasErrors && !isArchived && !isFolderGone && !isLimitReached) return null
  return (
    <div className="border-b border-border bg-surface">
      <div className="mx-auto flex max-w-188 flex-col gap-2 px-4 py-2">
        {errors.map((error) => (
          <InlineError key={error}>{error}</InlineError>
        ))}
        {damagedPaths.map((path) => (
          <InlineError key={path}>{t('chat.damaged', { path })}</InlineError>
        ))}
        {isFolderGone && (
          <InlineError
            action={
              <span className="flex flex-wrap gap-2">
                <Button size="sm" variant="secondary" onClick={() => void onLookAgain()}>
                  {t('chat.lookAgain')}
                </Button>
                {workbench && session && (
                  <Button
                    size="sm"
                    variant="secondary"
                    onClick={() => workbench.openDialog(ChangeFolderDialog, { session })}
                  >
                    {t('chat.otherFolder')}
                  </Button>
                )}
              </span>
            }
          >
            {t('chat.folderGone', { folder })}
          </InlineError>
        )}
        {isLimitReached && (
          <p className="flex items-center justify-between gap-4">
            {t('sessionRefusal.spendLimit', { limit })}
            <Button size="sm" variant="secondary" onClick={() => void raiseLimit(nextLimit)}>
              {t('chat.raiseLimit', { limit: formatUsd(nextLimit) })}
            </Button>
          </p>
        )}
        {isArchived && (
          <p className="flex items-center justify-between gap-4">
            {t('chat.archived')}
            <Button size="sm" variant="secondary" onClick={() => void restore()}>
              {t('chat.restore')}
            </Button>
          </p>
        )}
      </div>
    </div>
  )
}

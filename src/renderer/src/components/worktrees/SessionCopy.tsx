/*
 * Shows a session's link to its worktree in two independent pieces. The first looks up the session
 * and mounts the inner component only when there is a worktree path, so sessions without one never
 * subscribe to the reading of unmerged work. That reading decides whether the button for the
 * dialog appears. The second piece takes its message from a separate store under the same session
 * id, so it can show whether or not the button does.
 */
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { FolderGit2 } from 'lucide-react'
import { useContext } from 'react'
import { CircumstancesContext, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { useSession } from '../sessions/index.ts'
import { Button, Icon, InlineError } from '../ui/index.ts'
import { BringBackDialog } from './BringBackDialog.tsx'
import { copyWorkOf, returnFailureOf } from './copyWork.ts'

/** Says that a session works in a copy, and offers to bring back what it has done there. */
export function SessionCopy({ sessionId }: { sessionId: string }) {
  const session = useSession(sessionId)
  return session?.worktreePath !== undefined && <Copy session={session} />
}

function Copy({ session }: { session: SessionSummary }) {
  const { id: sessionId, baseBranch, worktreePath, state } = session
  const { t } = useTranslation()
  const { permissions } = useContext(CircumstancesContext)
  const { openDialog } = useWorkbench()
  const { value: work } = useStore(copyWorkOf(sessionId))
  // Until the first reading arrives this is false, so the button stays hidden. With 2 changes and
  // 1 commit the sum is 3 and it can show.
  const hasWork = work ? work.changes + work.commits > 0 : false
  const label = t('copy.bringBack', { branch: baseBranch })
  return (
    <>
      <span className="flex shrink-0 items-center gap-1.5 px-2 text-secondary @max-xl:hidden" title={worktreePath}>
        <Icon icon={FolderGit2} size="sm" className="opacity-75" />
        <span className="@max-2xl:sr-only">{t('copy.session')}</span>
      </span>
      {hasWork && baseBranch !== undefined && permissions.includes('project:launch') && (
        <Button
          variant="ghost"
          size="sm"
          disabled={state === 'running' || state === 'waiting_approval'}
          aria-label={label}
          title={label}
          onClick={() => openDialog(BringBackDialog, { session })}
          className="min-w-0 shrink"
        >
          <span className="truncate @max-xl:hidden">{label}</span>
          <span className="truncate @xl:hidden">{t('copy.bringBackShort')}</span>
        </Button>
      )}
    </>
  )
}

export function BringBackFailure({ sessionId }: { sessionId: string }) {
  // An unknown session gives undefined, which counts as not running, so a stored failure still
  // shows. The state `waiting_approval` does not hide it either.
  const isRunning = useSession(sessionId)?.state === 'running'
  const failure = useStore(returnFailureOf(sessionId))
  // While the agent runs, it may be solving the problem.
  if (failure === undefined || isRunning) return null
  return <InlineError className="px-2">{failure}</InlineError>
}

import { formatError } from '@loomdesk/engine-shared/browser'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { FolderGit2 } from 'lucide-react'
import { useContext, useState } from 'react'
import { CircumstancesContext } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { pushToast, Store, storePerKey, useStore } from '../../store/index.ts'
import { listUnsavedFiles } from '../files/index.ts'
import { useSession } from '../sessions/index.ts'
import { Button, Icon, InlineError } from '../ui/index.ts'
import { copyWorkOf } from './copyWork.ts'

/** Why the work of a session could not be brought back. */
const failureOf = storePerKey(() => new Store<string | undefined>(undefined))

/** Says that a session works in a copy, and brings back what it has done there. */
export function SessionCopy({ sessionId }: { sessionId: string }) {
  const session = useSession(sessionId)
  return session?.worktreePath !== undefined && <Copy session={session} />
}

function Copy({ session: { id: sessionId, baseBranch, worktreePath, state } }: { session: SessionSummary }) {
  const { t } = useTranslation()
  const { permissions } = useContext(CircumstancesContext)
  const { value: work } = useStore(copyWorkOf(sessionId))
  const [isBusy, setBusy] = useState(false)
  const hasWork = work ? work.changes + work.commits > 0 : false
  const bringBack = async () => {
    setBusy(true)
    failureOf(sessionId).set(undefined)
    try {
      const [unsaved] = await Promise.all([listUnsavedFiles(sessionId), invoke('worktree:bringBack', { sessionId })])
      pushToast({
        title: t('copy.broughtBack', { branch: baseBranch }),
        ...(unsaved.length > 0 && { description: t('files.leftOut', { paths: unsaved.join(', ') }) }),
      })
    } catch (reason) {
      failureOf(sessionId).set(formatError(reason))
    }
    setBusy(false)
    void copyWorkOf(sessionId).reload()
  }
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
          disabled={isBusy || state === 'running' || state === 'waiting_approval'}
          aria-label={label}
          title={label}
          onClick={() => void bringBack()}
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
  const isRunning = useSession(sessionId)?.state === 'running'
  const failure = useStore(failureOf(sessionId))
  // The agent may be mending what was in the way.
  if (failure === undefined || isRunning) return null
  return <InlineError className="px-2">{failure}</InlineError>
}

import { Check, GitBranch } from 'lucide-react'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { ChangeCounts } from '../chat/ChangeCounts.tsx'
import { Button, Icon, useCopying } from '../ui/index.ts'
import { SessionCopy } from '../worktrees/index.ts'
import { gitStatusOf } from './gitStatusOf.ts'
import { showChanges } from './showChanges.ts'

/** Says below the composer on which branch the session works, and what has changed there. Without a repository it is absent. */
export function RepositoryBar({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const workbench = useWorkbench()
  const { value: status, error } = useStore(gitStatusOf(sessionId))
  if (!status || error !== null) return null
  const { branch, added, removed, changedFiles, newFiles, clean } = status
  return (
    <>
      {branch === '' ? (
        <span className="px-2 text-muted">{t('changes.detached')}</span>
      ) : (
        <BranchButton branch={branch} />
      )}
      {!clean && (
        <Button variant="ghost" size="sm" onClick={() => showChanges(workbench, sessionId)}>
          {t('changes.files', { count: changedFiles })}
          {/* The lines of new files are not counted, and the page names a higher number. */}
          {newFiles === 0 && <ChangeCounts additions={added} deletions={removed} />}
        </Button>
      )}
      <SessionCopy sessionId={sessionId} />
    </>
  )
}

function BranchButton({ branch }: { branch: string }) {
  const { t } = useTranslation()
  const { isCopied, copy } = useCopying(() => branch)
  return (
    <Button
      variant="ghost"
      size="sm"
      aria-label={isCopied ? t('common.copied') : t('changes.copyBranch', { branch })}
      onClick={copy}
      title={branch}
      className="max-w-40 min-w-0 @3xl:max-w-48"
    >
      <Icon icon={isCopied ? Check : GitBranch} size="sm" className="opacity-75" />
      <span className="truncate">{branch}</span>
    </Button>
  )
}

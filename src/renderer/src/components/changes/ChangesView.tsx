/*
 * Decides what a session's page of changes shows: an error with a retry, nothing while there is no
 * value, a hint where there is no repository, or the changes themselves. Changes and comments come
 * from separate stores, and news in either draws the view again. Above the list stand the commits
 * of the session's copy and a summary, whose buttons open the dialogs to discard or commit. Those
 * dialogs are handed no more than the session's id.
 */
import type { LineComment } from '@loomdesk/ipc/areas/comment'
import { GitCommitHorizontal, Undo2 } from 'lucide-react'
import { useContext } from 'react'
import { CircumstancesContext, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { useSession } from '../sessions/index.ts'
import { ChangeCounts } from '../ui/ChangeCounts.tsx'
import { CommitRows } from '../ui/CommitRows.tsx'
import { Button, EmptyState, Icon, IconButton, InlineError, ScrollArea } from '../ui/index.ts'
import { copyCommitsOf } from '../worktrees/index.ts'
import { changesOf, type Changes } from './changesOf.ts'
import { ChangeList } from './ChangeList.tsx'
import { CommitDialog } from './CommitDialog.tsx'
import { commentsOf } from './commentsOf.ts'
import { DiscardDialog } from './DiscardDialog.tsx'

interface ChangesViewProps {
  sessionId: string
  onOpenFile(path: string): void
}

/** What has changed in the folder of a session since the last commit, file after file. */
export function ChangesView({ sessionId, onOpenFile }: ChangesViewProps) {
  const { t } = useTranslation()
  const { value, error } = useStore(changesOf(sessionId))
  const { value: comments = noComments } = useStore(commentsOf(sessionId))
  // Checked before the value, so an error is shown even if there are changes to show as well.
  if (error !== null) {
    return (
      <InlineError className="p-4" onRetry={changesOf(sessionId).reload}>
        {error}
      </InlineError>
    )
  }
  if (!value) return null
  if (!value.hasRepository) {
    return <EmptyState title={t('changes.noRepository')} description={t('changes.noRepositoryHint')} />
  }
  // Open comments keep the list in place even when no file has changed, as after a commit. With no
  // files and one open comment, Summary says that there are no changes, and ChangeList is still
  // drawn below it.
  const isEmpty = value.files.length === 0 && !comments.some(({ status }) => status === 'open')
  return (
    <div className="flex h-full flex-col">
      <CopyCommits sessionId={sessionId} />
      {!isEmpty && <Summary sessionId={sessionId} files={value.files} />}
      <div className="min-h-0 flex-1">
        {isEmpty ? (
          <EmptyState title={t('changes.none')} description={t('changes.noneHint')} />
        ) : (
          <ChangeList sessionId={sessionId} changes={value} comments={comments} onOpenFile={onOpenFile} />
        )}
      </div>
    </div>
  )
}

/** What is committed in a copy is no change any more, and yet nowhere else. */
function CopyCommits({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const branch = useSession(sessionId)?.baseBranch
  const { value: commits = [] } = useStore(copyCommitsOf(sessionId))
  // The branch is undefined if the session isn't found or has no base branch, and then the heading
  // would have nothing to name.
  if (branch === undefined || commits.length === 0) return null
  return (
    <section className="shrink-0 border-b border-border px-3 py-2">
      <h3 className="font-medium">{t('copy.commitsMissing', { count: commits.length, branch })}</h3>
      <ScrollArea aria-label={t('changes.commits')} className="mt-1 flex max-h-32 flex-col gap-1">
        <CommitRows commits={commits} />
      </ScrollArea>
    </section>
  )
}

/**
 * One array shared by all renders. A [] written as the default would be new each time, and
 * ChangeList would filter and group its comments and list its rows again.
 */
const noComments: readonly LineComment[] = []

/** How much has changed, and what can be done with all of it. */
function Summary({ sessionId, files }: { sessionId: string; files: Changes['files'] }) {
  const { t } = useTranslation()
  const { openDialog } = useWorkbench()
  // Discarding and committing are offered with 'project:launch', while commenting in ChangeList
  // asks for 'project:approve'.
  const { permissions } = useContext(CircumstancesContext)
  // Starts from 0, so files with 3 and 4 added lines give 7, and an empty list gives 0 where
  // reduce without a start would throw.
  const additions = files.reduce((sum, { added }) => sum + added, 0)
  const deletions = files.reduce((sum, { removed }) => sum + removed, 0)
  return (
    <div className="flex shrink-0 items-center gap-2 py-1 pr-2 pl-3">
      <span className="min-w-0 truncate">
        {files.length > 0 ? t('changes.files', { count: files.length }) : t('changes.none')}
      </span>
      {files.length > 0 && <ChangeCounts additions={additions} deletions={deletions} />}
      {permissions.includes('project:launch') && files.length > 0 && (
        <span className="ml-auto flex gap-1">
          <IconButton
            icon={Undo2}
            label={t('changes.discard')}
            onClick={() => openDialog(DiscardDialog, { sessionId })}
          />
          <Button variant="secondary" onClick={() => openDialog(CommitDialog, { sessionId })}>
            <Icon icon={GitCommitHorizontal} />
            {t('changes.commit')}
          </Button>
        </span>
      )}
    </div>
  )
}

import { Check, Copy, FileDiff, FolderGit2, GitBranch } from 'lucide-react'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { ChangeCounts } from '../ui/ChangeCounts.tsx'
import { useSession } from '../sessions/index.ts'
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuTrigger,
  Icon,
  IconButton,
  useCopying,
} from '../ui/index.ts'
import { SessionCopy } from '../worktrees/index.ts'
import { gitStatusOf } from './gitStatusOf.ts'
import { showChanges } from './showChanges.ts'

/**
 * Says below the composer on which branch the session works, and what has changed there. Without a repository it is absent.
 * It stays one row: where there is little room, the branch is in a menu.
 */
export function RepositoryBar({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const workbench = useWorkbench()
  const { value: status, error } = useStore(gitStatusOf(sessionId))
  // Covers the time before the first status as well as a failed reading. It has to stay below the
  // hooks, which must run in the same order on each render.
  if (!status || error !== null) return null
  // `changedFiles` appears for any change, but the line counts wait until `newFiles` is 0. With 2
  // changed and 1 new file, the button would show a number of files and no line counts.
  const { branch, added, removed, changedFiles, newFiles, clean } = status
  return (
    <>
      {branch === '' ? (
        <span className="min-w-0 truncate px-2">{t('changes.detached')}</span>
      ) : (
        <Branch sessionId={sessionId} branch={branch} />
      )}
      {!clean && (
        <Button variant="ghost" size="sm" onClick={() => showChanges(workbench, sessionId)}>
          <span className="@max-xl:sr-only">{t('changes.files', { count: changedFiles })}</span>
          <span aria-hidden className="flex items-center gap-1 tabular-nums @xl:hidden">
            <Icon icon={FileDiff} size="sm" className="opacity-75" />
            {changedFiles}
          </span>
          {/* The lines of new files are not counted, and the page names a higher number. */}
          {newFiles === 0 && <ChangeCounts additions={added} deletions={removed} />}
        </Button>
      )}
      <SessionCopy sessionId={sessionId} />
    </>
  )
}

function Branch({ sessionId, branch }: { sessionId: string; branch: string }) {
  const { t } = useTranslation()
  // A session that is not found counts as one without a copy, since its path is then `undefined`
  // too.
  const isInCopy = useSession(sessionId)?.worktreePath !== undefined
  // The wide button and the menu item share this one copy action. The confirmation with the tick
  // is drawn on the wide button.
  const { isCopied, copy } = useCopying(() => branch)
  // Names the branch in full, because the wide button may cut its visible text short.
  const copyLabel = t('changes.copyBranch', { branch })
  return (
    <>
      <Button
        variant="ghost"
        size="sm"
        aria-label={isCopied ? t('common.copied') : copyLabel}
        onClick={copy}
        title={branch}
        className="max-w-48 min-w-12 shrink @max-xl:hidden"
      >
        <Icon icon={isCopied ? Check : GitBranch} size="sm" className="opacity-75" />
        <span className="truncate">{branch}</span>
      </Button>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton
            icon={isInCopy ? FolderGit2 : GitBranch}
            size="sm"
            label={t('changes.branch', { branch })}
            className="@xl:hidden"
          />
        </DropdownMenuTrigger>
        <DropdownMenuContent className="sm:max-w-96">
          {isInCopy && <DropdownMenuLabel>{t('copy.session')}</DropdownMenuLabel>}
          <DropdownMenuItem icon={Copy} onSelect={copy}>
            {copyLabel}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </>
  )
}

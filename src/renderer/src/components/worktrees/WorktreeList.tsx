/*
 * Lists a project's checkouts and lets people create and remove them from one place. The list
 * comes from a shared reading per project path, which does not notice changes by itself, so both
 * actions pass through `run`, which reloads it afterwards. Removal starts by storing the chosen
 * checkout in state, which opens the dialog, and may take two rounds: a refusal over ignored files
 * puts its message into the same dialog, and the next confirmation sends consent. The small
 * components at the end add warnings for each session that works in the chosen checkout.
 */
import type { Worktree } from '@loomdesk/ipc/areas/worktree'
import { Trash2 } from 'lucide-react'
import { Fragment, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke, Refusal } from '../../ipc/index.ts'
import { useStore } from '../../store/index.ts'
import { samePath } from '../folders/index.ts'
import { isRunning, useSessionJobs } from '../jobs/index.ts'
import { useSessions } from '../sessions/index.ts'
import { runningProgramsOf } from '../terminal/index.ts'
import { Button, ConfirmModal, IconButton, InlineError, Input, useAttempt } from '../ui/index.ts'
import { worktreesOf } from './worktreesOf.ts'

/** The checkouts of a project, which people can make and remove. Without a repository there are none. */
export function WorktreeList({ projectPath }: { projectPath: string }) {
  const { t } = useTranslation()
  const { value: worktrees = [] } = useStore(worktreesOf(projectPath))
  const [branch, setBranch] = useState('')
  // Doubles as the open state of the dialog: undefined means closed. `ignored` is set only after a
  // refusal, and its presence is what makes the next attempt send `withIgnored`.
  const [removed, setRemoved] = useState<Worktree & { ignored?: string }>()
  const { isBusy, error, attempt } = useAttempt()
  const sessions = useSessions()
  // Empty while nothing is chosen. Paths are compared with `samePath` rather than as plain
  // strings.
  const users = sessions.filter(({ worktreePath }) => worktreePath && removed && samePath(worktreePath, removed.path))

  // The reload stays inside the attempt and after the work, so the list is read again only once
  // the work has ended without throwing.
  const run = (work: () => Promise<unknown>) =>
    attempt(async () => {
      await work()
      await worktreesOf(projectPath).reload()
    })
  const create = async () => {
    // The field is emptied only when the attempt reports success, so a name that was refused stays
    // there to be corrected. Spaces around it are cut: “ fix ” is sent as “fix”.
    if (await run(() => invoke('worktree:create', { projectPath, newBranch: branch.trim() }))) setBranch('')
  }
  const remove = (worktree: NonNullable<typeof removed>) =>
    run(async () => {
      const { path, ignored } = worktree
      try {
        // The flag is left out of the first request altogether, not sent as false.
        await invoke('worktree:remove', { path, projectPath, ...(ignored !== undefined && { withIgnored: true }) })
      } catch (reason) {
        // Only this one code turns into a second question. Anything else is thrown on, so that
        // `attempt` sees the failure.
        if (!(reason instanceof Refusal) || reason.code !== 'worktree.ignored') throw reason
        // The refusal's message replaces the usual description in the dialog. As nothing is thrown
        // here, `run` still reloads the list.
        setRemoved({ ...worktree, ignored: reason.message })
      }
    })
  // Covers a list that has not been read yet as well as an empty one. The return must stay below
  // the hooks, which have to run in the same order on every render.
  if (worktrees.length === 0) return null
  return (
    <div className="flex flex-col gap-3">
      <ul className="flex flex-col gap-1">
        {worktrees.map((worktree) => (
          <li key={worktree.path} className="flex items-center gap-2">
            <div className="min-w-0 flex-1">
              <p className="wrap-anywhere">{worktree.branch || worktree.commitHash.slice(0, 7)}</p>
              <p className="truncate text-secondary text-muted" title={worktree.path}>
                {worktree.isCurrent ? t('purge.current') : worktree.path}
              </p>
            </div>
            {!worktree.isCurrent && (
              <IconButton
                icon={Trash2}
                label={t('purge.remove', { branch: worktree.branch })}
                disabled={isBusy}
                onClick={() => setRemoved(worktree)}
              />
            )}
          </li>
        ))}
      </ul>
      {error !== undefined && <InlineError>{error}</InlineError>}
      <form
        className="flex flex-wrap gap-2"
        onSubmit={(event) => {
          // Without this, the browser would submit the form itself and load the page anew.
          event.preventDefault()
          if (branch.trim() !== '') void create()
        }}
      >
        <Input
          aria-label={t('purge.newBranch')}
          placeholder={t('purge.newBranch')}
          value={branch}
          onChange={(event) => setBranch(event.target.value)}
          className="min-w-40 flex-1"
        />
        <Button type="submit" variant="secondary" disabled={isBusy || branch.trim() === ''}>
          {t('purge.create')}
        </Button>
      </form>
      <ConfirmModal
        open={removed !== undefined}
        onOpenChange={() => setRemoved(undefined)}
        destructive
        title={t('purge.removeTitle')}
        description={
          removed?.ignored ?? (
            <>
              {t('purge.removeHint', { path: removed?.path })}
              {users.length > 0 && ` ${t('purge.removeUsed', { titles: users.map(({ title }) => title).join(', ') })}`}
              {users.map(({ id }) => (
                <Fragment key={id}>
                  <EndingJobs sessionId={id} />
                  <TerminalsWithoutFolder sessionId={id} />
                </Fragment>
              ))}
            </>
          )
        }
        confirmLabel={t('purge.removeConfirm')}
        cancelLabel={t('common.cancel')}
        onConfirm={() => removed && void remove(removed)}
      />
    </div>
  )
}

/** Names the jobs that end with the copy. Jobs on other machines do not need it. */
function EndingJobs({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const jobs = useSessionJobs(sessionId).filter((job) => isRunning(job) && job.kind === 'local')
  // The leading space parts this sentence from the one before it. With no such jobs the result is
  // false, which React renders as nothing.
  return jobs.length > 0 && ` ${t('jobs.endToo', { names: jobs.map(({ name }) => name).join(', ') })}`
}

/**
 * Names the programs that still run in the session's terminals, for the warning before removal. An
 * unread value counts as an empty list and adds nothing.
 */
function TerminalsWithoutFolder({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const { value: programs = [] } = useStore(runningProgramsOf(sessionId))
  return programs.length > 0 && ` ${t('terminal.loseFolder', { programs: programs.join(', ') })}`
}

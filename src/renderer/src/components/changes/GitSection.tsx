/*
 * Shows the branch, the distance from upstream, the other branches and the latest commits for the
 * selected session. The outer component finds the session, the middle one waits for a readable git
 * status, and the inner one draws the card and starts the reading of the history. Status and
 * history are separate stores: the card appears as soon as the status is there, and the commits
 * and branches fill in later.
 */
import type { GitCommit, GitStatus } from '@loomdesk/ipc/areas/git'
import { useContext, useState } from 'react'
import { CircumstancesContext, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { SharedReading, useStore } from '../../store/index.ts'
import { useSelectedSession } from '../sessions/index.ts'
import { CommitRows } from '../ui/CommitRows.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button } from '../ui/index.ts'
import { followFolder } from '../sessions/followFolder.ts'
import { CommitDialog } from './CommitDialog.tsx'
import { DiscardDialog } from './DiscardDialog.tsx'
import { gitStatusOf } from './gitStatusOf.ts'

const SHOWN_COMMITS = 10

/** The state of the repository in which the open session works. Without one there is nothing to show. */
export function GitSection() {
  const session = useSelectedSession()
  // The key mounts everything anew for another session. Without it, the history kept in state
  // below would still belong to the session before.
  return session && <Repository key={session.id} sessionId={session.id} projectPath={session.projectPath} />
}

interface RepositoryProps {
  sessionId: string
  projectPath: string
}

function Repository(props: RepositoryProps) {
  // A status whose last reading failed is not shown, even if a value is still there.
  const { value: status, error } = useStore(gitStatusOf(props.sessionId))
  return status && error === null && <RepositoryState {...props} status={status} />
}

function RepositoryState({ sessionId, projectPath, status }: RepositoryProps & { status: GitStatus }) {
  const { t } = useTranslation()
  const { openDialog } = useWorkbench()
  // The same permission guards the commit and discard commands in `changes.contribution.ts`.
  const canChange = useContext(CircumstancesContext).permissions.includes('project:launch')
  // The initialiser runs once per mount, so renders share one reading. It captures the session and
  // the path of that first render.
  const [history] = useState(
    () =>
      new SharedReading({
        read: () => readHistory(sessionId, projectPath),
        follow: (onChange) => followFolder(sessionId, onChange),
      }),
  )
  // The history has no value until its first reading is done, and the empty one stands in so that
  // the card can be drawn.
  const { value: { commits, branches } = noHistory } = useStore(history)
  // An empty `branch` means a detached HEAD. The filter below then removes no name, and all
  // branches are listed as others.
  const { branch, ahead, behind, changedFiles, clean } = status
  const facts = [
    clean ? t('changes.none') : t('changes.files', { count: changedFiles }),
    ahead > 0 && t('changes.ahead', { count: ahead }),
    behind > 0 && t('changes.behind', { count: behind }),
  ].filter((fact) => fact !== false)
  const others = branches.filter((name) => name !== branch)
  return (
    <SectionCard title={t('changes.git')}>
      <div className="flex flex-wrap items-center gap-2">
        <div className="min-w-60 flex-1">
          <p className="font-medium wrap-anywhere">{branch || t('changes.detached')}</p>
          <p className="text-secondary text-muted">{facts.join(' · ')}</p>
        </div>
        {!clean && canChange && (
          <>
            <Button variant="secondary" onClick={() => openDialog(DiscardDialog, { sessionId })}>
              {t('changes.discard')}
            </Button>
            <Button variant="secondary" onClick={() => openDialog(CommitDialog, { sessionId })}>
              {t('changes.commit')}
            </Button>
          </>
        )}
      </div>
      {others.length > 0 && (
        <p className="text-pretty wrap-anywhere text-muted">{t('changes.branches', { names: others.join(', ') })}</p>
      )}
      <CommitRows commits={commits} />
    </SectionCard>
  )
}

/**
 * Kept outside the component, so that the empty lists stay the same objects from render to render.
 */
const noHistory: { commits: readonly GitCommit[]; branches: readonly string[] } = { commits: [], branches: [] }

async function readHistory(sessionId: string, projectPath: string) {
  // The two requests run side by side and succeed or fail together: if one is rejected, there is
  // no history from this reading.
  const [commits, branches] = await Promise.all([
    invoke('git:log', { sessionId, limit: SHOWN_COMMITS }),
    invoke('git:branchesForPath', { projectPath }),
  ])
  return { commits, branches }
}

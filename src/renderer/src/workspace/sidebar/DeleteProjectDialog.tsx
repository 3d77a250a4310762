/*
 * Asks before a project is deleted and spells out the consequences: the items and sessions it
 * holds, the work that ends, and whether a team loses it too. The description is put together from
 * counts taken on each render, so it follows the sessions as they change. On confirmation the
 * project is deleted first, and only then are the view and the sidebar arrangement tidied up.
 */
import type { ProjectSummary } from '@loomdesk/ipc/areas/project'
import { useState } from 'react'
import { usePersonalOrganizationId } from '../../components/account/index.ts'
import { deleteProject } from '../../components/projects/index.ts'
import { useSessions } from '../../components/sessions/index.ts'
import { ConfirmModal } from '../../components/ui/index.ts'
import { CopyOfDeleted } from '../../components/worktrees/index.ts'
import { tellFailure } from '../../store/index.ts'
import { useProjectEndings, useWorkbench, type DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { listItemKinds } from '../panelTabs.ts'
import { countAtWork } from '../../components/sessions/sidebarStatus.ts'
import { useArrangement } from './useArrangement.ts'
import { useProjectContents } from './useProjectContents.ts'

/** Says what goes with a project, and for whom. */
export function DeleteProjectDialog({ project, onClose }: { project: ProjectSummary } & DialogProps) {
  const { t } = useTranslation()
  // The state keeps one array for the life of the dialog; a literal [project] in the call would be
  // a new reference on every render.
  const [shown] = useState(() => [project])
  const items = useProjectContents(shown).get(project.id)?.items ?? []
  const sessions = useSessions().filter(({ projectId }) => projectId === project.id)
  const working = countAtWork(sessions)
  // Any organization other than the personal one counts as shared and adds the sentence about the
  // team.
  const isShared = project.organizationId !== usePersonalOrganizationId()
  const { forgetProject } = useArrangement()
  const { now, openNewSession } = useWorkbench()
  const endings = useProjectEndings({ projectIds: [project.id], sessionIds: [] })
  const [removesCopies, setRemovesCopies] = useState(false)
  const remove = async () => {
    // Session ids are passed only if the person ticked the copies; otherwise the list is empty. A
    // rejection here skips the steps after it, so a project that is still there keeps its place in
    // the arrangement.
    await deleteProject(project, removesCopies ? sessions.map(({ id }) => id) : [])
    // Asks now() after the wait, because the person may have opened something else meanwhile. Only
    // a view of this very project is replaced.
    if (now().projectItem?.projectId === project.id) openNewSession(project.repoPath ?? undefined)
    forgetProject(project.id)
  }
  // Counts of 0 are dropped: with 2 items of one kind, none of another and 3 sessions, two phrases
  // remain. If all are 0, the sentence is left out.
  const parts = [
    ...listItemKinds().map(({ kind, list }) => ({
      text: list.count,
      count: items.filter((item) => item.kind === kind).length,
    })),
    { text: 'project.sessionCount' as const, count: sessions.length },
  ].flatMap(({ text, count }) => (count > 0 ? [t(text, { count })] : []))
  return (
    <ConfirmModal
      open
      destructive
      onOpenChange={onClose}
      title={t('project.deleteTitle', { title: project.title })}
      description={
        <>
          {t('project.deleteDescription')}
          {isShared && ` ${t('project.deleteForTeam')}`}
          {parts.length > 0 && ` ${t('project.deleteParts', { parts: parts.join(', ') })}`}
          {working > 0 && ` ${t('sidebar.workEnds', { count: working })}`}
          {endings.map((sentence) => ` ${sentence}`)}
        </>
      }
      confirmLabel={t('project.delete')}
      cancelLabel={t('common.cancel')}
      onConfirm={() => void tellFailure(remove(), t('project.notDeleted'))}
    >
      <CopyOfDeleted sessions={sessions} isRemoved={removesCopies} onChange={setRemovesCopies} />
    </ConfirmModal>
  )
}

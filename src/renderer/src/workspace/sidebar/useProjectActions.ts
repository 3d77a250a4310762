/*
 * Supplies the handlers behind the lines of projects and of the entries listed below them. The
 * project handlers join the workbench, which opens views and dialogs, with the folding that the
 * caller passes in, so a project is unfolded before something new begins in it. Renaming and
 * archiving go through `tellFailure` with a translated message. The handlers for entries are built
 * at the first request for a kind and kept for the later ones.
 */
import type { ProjectSummary } from '@loomdesk/ipc/areas/project'
import { changeProject, setProjectArchived } from '../../components/projects/index.ts'
import { useState } from 'react'
import { tellFailure } from '../../store/index.ts'
import { lazyPiece, useWorkbench, type ProjectItemActions, type ProjectItemKind } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { findItemKind, listItemKinds } from '../panelTabs.ts'
import { useStableHandlers } from '../useStableHandlers.ts'
import { DeleteProjectDialog } from './DeleteProjectDialog.tsx'
import { projectKey } from './sidebarRows.ts'
import type { useFolding } from './useFolding.ts'

// Loaded on demand, as it brings many icons.
const ProjectPropertiesDialog = lazyPiece(
  async () => (await import('./ProjectPropertiesDialog.tsx')).ProjectPropertiesDialog,
)

/** What the lines of projects do. What fails tells the person why. */
export function useProjectActions({
  toggle,
  openProject: unfold,
}: Pick<ReturnType<typeof useFolding>, 'toggle' | 'openProject'>) {
  const { t } = i18n
  const workbench = useWorkbench()
  const { openDialog, openProjectItem } = workbench
  const rename = (project: ProjectSummary, title: string) =>
    tellFailure(changeProject(project, { title }), t('project.notChanged'))
  return useStableHandlers({
    open: ({ id }: ProjectSummary) => openProjectItem({ kind: 'project', projectId: id, id }),
    toggle: ({ id }: ProjectSummary) => toggle(projectKey(id)),
    newSession({ id, repoPath }: ProjectSummary) {
      unfold(id)
      // A project without a folder has null here, while the workbench takes a missing folder as
      // undefined.
      workbench.openNewSession(repoPath ?? undefined, id)
    },
    rename,
    editProperties: (project: ProjectSummary) =>
      openDialog(ProjectPropertiesDialog, {
        project,
        onRename(title: string): void {
          // The dialog gets nothing to wait for. A failure has already been handed to
          // `tellFailure` inside `rename`.
          void rename(project, title)
        },
      }),
    setArchived: (project: ProjectSummary, isArchived: boolean) =>
      tellFailure(setProjectArchived(project, isArchived), t('project.notChanged')),
    remove: (project: ProjectSummary) => openDialog(DeleteProjectDialog, { project }),

    /** Makes a new plan, checklist or whatever the entry stands for. */
    create({ id }: ProjectSummary, { run }: NonNullable<ProjectItemKind['list']>['create']) {
      // `openProject` only ever adds the key, so a project that is open already stays open, which
      // `toggle` would not ensure.
      unfold(id)
      void run(workbench, id)
    },

    reread(project: ProjectSummary) {
      // None of the reloads is awaited, so a slow kind does not hold up the others.
      for (const { list } of listItemKinds()) void list.of(project).reload()
    },
  })
}

export type ProjectActions = ReturnType<typeof useProjectActions>

/** What the lines of a kind do. What fails tells the person why. */
export function useItemActions(): (kind: string) => ProjectItemActions {
  const { ask, openProjectItem } = useWorkbench()
  // The map is filled in place and never set anew, so adding a kind while drawing causes no
  // further drawing.
  const [known] = useState(() => new Map<string, ProjectItemActions>())
  return (kind) => {
    // The first call with a kind builds its actions, and the next one gets the same object. They
    // keep the `ask` and `openProjectItem` of the drawing in which they were built, so both have
    // to remain usable later.
    const actions = known.get(kind) ?? createActions(kind)
    known.set(kind, actions)
    return actions
  }

  function createActions(kind: string): ProjectItemActions {
    const { t } = i18n
    const rename = async (projectId: string, id: string, title: string) => {
      // The kind is looked up at the moment of renaming. It has to be a known one with a list, as
      // neither is checked here.
      await tellFailure(findItemKind({ kind })!.list!.rename(projectId, id, title), t('project.notChanged'))
    }
    return {
      open: (projectId, id) => openProjectItem({ kind, projectId, id }),
      rename,
      async askTitle(projectId, item) {
        const title = await ask({
          title: t('project.renameTitle', { title: item.title }),
          initialValue: item.title,
          confirmLabel: t('common.save'),
        })
        // A cancelled dialog gives null. That, an empty text and the unchanged title all end here
        // without a call.
        if (title && title !== item.title) await rename(projectId, item.id, title)
      },
    }
  }
}

/*
 * Keeps one shared reading of the checklist summaries per project and offers the two writes that
 * alter this list, creating and renaming. Both send their request, then reload that reading, so a
 * write that throws skips the reload. Failures of creating are handed to tellFailure here, while
 * those of renaming reach the caller.
 */
import type { ChecklistSummary } from '@loomdesk/ipc/areas/checklist'
import type { Workbench } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { invoke, onEvent } from '../../ipc/index.ts'
import { storePerKey, tellFailure } from '../../store/index.ts'
import { expectProjectResult } from '../projects/index.ts'
import { ProjectReading } from '../projects/projectReading.ts'
import { checklistOf } from './checklist.ts'

/** The names of a project's checklists, and how far each has come. */
export const checklistsOf = storePerKey(
  (projectId) =>
    new ProjectReading<readonly ChecklistSummary[]>({
      read: async () => (await expectProjectResult(invoke('checklist:list', { projectId }))).checklists,
      follow: (onChange) =>
        onEvent((event) => {
          // Updates of other projects arrive here as well, so the id decides whether this reading
          // is stale.
          if (event.kind === 'checklists-updated' && event.payload.projectId === projectId) onChange()
        }),
      place: 'listed',
    }),
)

/** Asks for the title of a new checklist of the project, and opens it with its first task about to be written. */
export async function createChecklist({ ask, openProjectItem }: Workbench, projectId: string): Promise<void> {
  const { t } = i18n
  const title = await ask({
    title: t('project.newChecklist'),
    label: t('project.title'),
    confirmLabel: t('project.createItem'),
  })
  // An empty title counts as no answer, and nothing is created.
  if (!title) return
  const create = async () => {
    const { checklist } = await expectProjectResult(invoke('checklist:create', { projectId, title }))
    await checklistsOf(projectId).reload()
    // The empty task is set before the item opens, so the checklist already has it when it is
    // shown.
    checklistOf(projectId, checklist.id).newTask.set({ categoryId: null, title: '', takesFocus: true })
    openProjectItem({ kind: 'checklist', projectId, id: checklist.id })
  }
  await tellFailure(create(), t('project.notCreated'))
}

export async function renameChecklist(projectId: string, checklistId: string, title: string): Promise<void> {
  await expectProjectResult(invoke('checklist:rename', { projectId, checklistId, title }))
  await checklistsOf(projectId).reload()
}

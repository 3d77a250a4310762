/*
 * Keeps one shared reading of checklist summaries per project, and creates or renames checklists
 * through the main process. Both changes go out first and then reload that reading, so whoever
 * shows it sees the result.
 */
import type { ChecklistSummary } from '@loomdesk/ipc/areas/checklist'
import { invoke, onEvent } from '../../ipc/index.ts'
import { storePerKey } from '../../store/index.ts'
import { expectProjectResult } from './projectFailure.ts'
import { ProjectReading } from './projectReading.ts'

/** The names of a project's checklists, and how far each has come. */
export const checklistsOf = storePerKey(
  (projectId) =>
    new ProjectReading<readonly ChecklistSummary[]>({
      // No `place` is given, so this counts as `opened` and is read again about every ten seconds
      // while the window is visible.
      read: async () => (await expectProjectResult(invoke('checklist:list', { projectId }))).checklists,
      follow: (onChange) =>
        onEvent((event) => {
          if (event.kind === 'checklists-updated' && event.payload.projectId === projectId) onChange()
        }),
    }),
)

/** Answers its id. */
export async function createChecklist(projectId: string, title: string): Promise<string> {
  const { checklist } = await expectProjectResult(invoke('checklist:create', { projectId, title }))
  // The answer brings one checklist and not the list, so the list is read again before the id is
  // handed out. A refusal throws above and skips this.
  await checklistsOf(projectId).reload()
  return checklist.id
}

export async function renameChecklist(projectId: string, checklistId: string, title: string): Promise<void> {
  await expectProjectResult(invoke('checklist:rename', { projectId, checklistId, title }))
  await checklistsOf(projectId).reload()
}

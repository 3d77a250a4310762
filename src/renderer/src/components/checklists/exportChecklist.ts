import type { ChecklistDetail } from '@loomdesk/ipc/areas/checklist'
import { checklistPath, checklistToMarkdown } from '../../../../shared/checklistMarkdown.ts'
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'

interface ExportOptions {
  /** The person has agreed to it. */
  replaces?: boolean
}

/**
 * Writes a checklist into the documents of its project's folder. Answers where, and whether something there has kept it from
 * being written.
 */
export async function exportChecklist(
  checklist: ChecklistDetail,
  { replaces = false }: ExportOptions = {},
): Promise<{ path: string; isTaken: boolean }> {
  const library = { projectId: checklist.projectId }
  const path = checklistPath(checklist.title)
  const folder = (await invoke('documents:list', library)).find((entry) => entry.path === 'checklists')
  const files = folder?.children ?? (folder ? await invoke('documents:list', { ...library, path: folder.path }) : [])
  const isThere = files.some((entry) => entry.path === path)
  if (isThere && !replaces) return { path, isTaken: true }
  const { t } = i18n
  await invoke('documents:write', {
    ...library,
    path,
    content: checklistToMarkdown(checklist, (status) => t(`checklists.status.${status}`), t('checklists.ungrouped')),
    ...(isThere && { expectedDigest: (await invoke('documents:read', { ...library, path })).digest }),
  })
  return { path, isTaken: false }
}

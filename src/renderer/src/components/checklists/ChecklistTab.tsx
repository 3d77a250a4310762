/*
 * Wraps the checklist panel for use as a tab, and opens the project itself once the list has been
 * deleted.
 */
import { useWorkbench } from '../../contributions/index.ts'
import { ChecklistPanel } from './ChecklistPanel.tsx'

/** A checklist beside a conversation of its project. */
export function ChecklistTab({ projectId, id }: { projectId: string; id: string }) {
  const { openProjectItem } = useWorkbench()
  return (
    <ChecklistPanel
      projectId={projectId}
      checklistId={id}
      onDeleted={() => openProjectItem({ kind: 'project', projectId, id: projectId })}
    />
  )
}

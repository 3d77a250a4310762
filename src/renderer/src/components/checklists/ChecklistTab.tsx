import { useWorkbench } from '../../contributions/index.ts'
import { ChecklistPanel } from './ChecklistPanel.tsx'

/** A checklist beside a conversation of its project. */
export function ChecklistTab({ projectId, checklistId }: { projectId: string; checklistId: string }) {
  const { openProjectItem } = useWorkbench()
  return (
    <ChecklistPanel
      projectId={projectId}
      checklistId={checklistId}
      onDeleted={() => openProjectItem({ kind: 'project', projectId })}
    />
  )
}

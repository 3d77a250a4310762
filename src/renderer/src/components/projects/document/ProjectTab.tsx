/*
 * Passes a plan chosen in the project panel on to the workbench, together with the id of its
 * project.
 */
import { useWorkbench } from '../../../contributions/index.ts'
import { ProjectPanel } from './ProjectPanel.tsx'

/** A project beside its conversation. */
export function ProjectTab({ projectId }: { projectId: string }) {
  const { openProjectItem } = useWorkbench()
  return (
    <ProjectPanel projectId={projectId} onOpenPlan={(planId) => openProjectItem({ kind: 'plan', projectId, planId })} />
  )
}

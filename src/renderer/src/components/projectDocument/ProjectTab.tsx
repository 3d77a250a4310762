/*
 * Connects the project panel to the workbench: plans opened in it become project items of the same
 * project, and new plans are created through the workbench.
 */
import { useWorkbench, type ProjectItem } from '../../contributions/index.ts'
import { createPlan } from '../plans/createPlan.ts'
import { ProjectPanel } from './ProjectPanel.tsx'

/** A project beside its conversation. */
export function ProjectTab({ id: projectId }: Omit<ProjectItem, 'kind'>) {
  const workbench = useWorkbench()
  return (
    <ProjectPanel
      projectId={projectId}
      onOpenPlan={(id) => workbench.openProjectItem({ kind: 'plan', projectId, id })}
      onNewPlan={() => void createPlan(workbench, projectId)}
    />
  )
}

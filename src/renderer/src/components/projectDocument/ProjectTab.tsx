import { useWorkbench } from '../../contributions/index.ts'
import { createPlan } from '../projects/createPlan.ts'
import { ProjectPanel } from './ProjectPanel.tsx'

/** A project beside its conversation. */
export function ProjectTab({ projectId }: { projectId: string }) {
  const workbench = useWorkbench()
  return (
    <ProjectPanel
      projectId={projectId}
      onOpenPlan={(planId) => workbench.openProjectItem({ kind: 'plan', projectId, planId })}
      onNewPlan={() => void createPlan(workbench, projectId)}
    />
  )
}

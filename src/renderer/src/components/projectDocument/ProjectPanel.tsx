/*
 * Reads one project and shows one of its parts at a time, chosen by a segmented control. Until
 * there is a project, it shows a spinner or the problem. Once there is one, a problem stands above
 * the parts and does not replace them.
 */
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { isRemoteClient } from '../../ipc/index.ts'
import { ProjectMemorySection } from '../memory/AgentMemorySection.tsx'
import { SegmentedControl, Spinner } from '../ui/index.ts'
import { useProject } from '../projects/projects.ts'
import { ReadingProblem } from '../projects/ReadingProblem.tsx'
import { ProjectPlanList } from '../projectPlans/ProjectPlanList.tsx'
import { ProjectDocument } from './ProjectDocument.tsx'

interface ProjectPanelProps {
  projectId: string
  onOpenPlan(planId: string): void
  onNewPlan(): void
}

// Memories can only be read in the application's window.
const PARTS = isRemoteClient ? (['document', 'plans'] as const) : (['document', 'plans', 'memory'] as const)

/** What a project is about, what is planned in it, and what its agents remember. */
export function ProjectPanel({ projectId, onOpenPlan, onNewPlan }: ProjectPanelProps) {
  const { t } = useTranslation()
  const { project, loading, error, reload } = useProject(projectId)
  // Kept here, so it outlasts a change of projectId while the panel stays mounted.
  const [part, setPart] = useState<(typeof PARTS)[number]>('document')
  const problem = error && <ReadingProblem error={error} onRetry={reload} />
  // Loading wins over an error, so trying again shows the spinner in place of the old message.
  if (!project) {
    return loading ? (
      <div className="grid h-40 place-items-center">
        <Spinner />
      </div>
    ) : (
      problem
    )
  }
  // The key mounts the document anew for another project. Without it the chosen block and the
  // hidden contributions of the last project would carry over.
  return (
    <>
      {problem}
      <SegmentedControl
        label={t('projectDocument.parts')}
        options={PARTS.map((value) => ({ value, label: t(`projectDocument.part.${value}`) }))}
        value={part}
        onValueChange={setPart}
        className="mx-3 mt-2"
      />
      {part === 'document' && (
        <ProjectDocument key={projectId} project={project} onOpenPlan={onOpenPlan} onNewPlan={onNewPlan} />
      )}
      {part === 'plans' && <ProjectPlanList projectId={projectId} />}
      {part === 'memory' && (
        <div className="mx-auto max-w-180 p-3">
          <ProjectMemorySection project={project} />
        </div>
      )}
    </>
  )
}

/*
 * Shows the plans of a project as a section of its document, with a button for a new one. It reads
 * the plans itself but leaves opening and creating to its caller through the two callbacks.
 */
import type { Project } from '@loomdesk/ipc/areas/project'
import { Plus } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { PlanRow } from '../projectPlans/PlanRow.tsx'
import { Button, Icon } from '../ui/index.ts'
import { ReadingProblem } from '../projects/ReadingProblem.tsx'
import { useProjectPlans } from '../projects/projectPlans.ts'
import { useCanWrite } from '../projects/useCanWrite.ts'
import { sectionId } from './sections.ts'

interface ProjectPlansProps {
  project: Project
  onOpenPlan(planId: string): void
  onNewPlan(): void
}

export function ProjectPlans({ project, onOpenPlan, onNewPlan }: ProjectPlansProps) {
  const { t } = useTranslation()
  const canWrite = useCanWrite()
  // Loading, error and an empty list are told apart below: "no plans" appears only when nothing is
  // loading and nothing has failed, and plans already there stay visible under an error.
  const { plans, loading, error, reload } = useProjectPlans(project.id, project.repoPath)
  // The header's menu finds this section by its id. The tabIndex of -1 lets code focus it without
  // making it a stop for the Tab key.
  return (
    <section
      tabIndex={-1}
      id={sectionId('plans')}
      aria-label={t('projectDocument.plans')}
      className="scroll-mt-4 outline-none"
    >
      <h3 className="font-semibold">{t('projectDocument.plans')}</h3>
      {error && <ReadingProblem error={error} onRetry={reload} className="mt-1" />}
      {plans.length === 0 && !loading && !error && <p className="mt-1 text-subtle">{t('projectDocument.noPlans')}</p>}
      <ul className="-mx-2 mt-1 text-interface">
        {plans.map((plan) => (
          <PlanRow key={plan.id} projectId={project.id} plan={plan} onOpen={() => onOpenPlan(plan.id)} />
        ))}
      </ul>
      {canWrite && (
        <Button size="sm" variant="secondary" className="mt-2" onClick={onNewPlan}>
          <Icon icon={Plus} size="sm" />
          {t('project.newPlan')}
        </Button>
      )}
    </section>
  )
}

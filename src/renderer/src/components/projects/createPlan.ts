import type { Workbench } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { tellFailure } from '../../store/index.ts'
import { plansOf } from './projectPlans.ts'

/** Asks for the title of a new plan of the project, and opens the plan. */
export async function createPlan({ ask, openProjectItem }: Workbench, projectId: string): Promise<void> {
  const { t } = i18n
  const title = await ask({
    title: t('project.newPlan'),
    label: t('project.title'),
    confirmLabel: t('project.createItem'),
  })
  if (!title) return
  const create = async () =>
    openProjectItem({ kind: 'plan', projectId, id: await plansOf(projectId).operations.create(title) })
  await tellFailure(create(), t('project.notCreated'))
}

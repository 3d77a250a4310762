import type { Workbench } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { tellFailure } from '../../store/index.ts'
import { plansOf } from '../projects/index.ts'
import { emptyTask, taskDraftOf } from './taskDrafts.ts'

/** Asks for the title of a new plan of the project, and opens it with its first task about to be written. */
export async function createPlan({ ask, openProjectItem }: Workbench, projectId: string): Promise<void> {
  const { t } = i18n
  const title = await ask({
    title: t('project.newPlan'),
    label: t('project.title'),
    confirmLabel: t('project.createItem'),
  })
  if (!title) return
  const create = async () => {
    const id = await plansOf(projectId).operations.create(title)
    taskDraftOf(id).set({ ...emptyTask, takesFocus: true })
    openProjectItem({ kind: 'plan', projectId, id })
  }
  await tellFailure(create(), t('project.notCreated'))
}

import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { MAX_TITLE_LENGTH } from '@loomdesk/ipc/constants/title'
import type { Workbench } from '../contributions/index.ts'
import { i18n } from '../i18n/index.ts'
import { plansOf } from '../components/projects/index.ts'
import { sessionActions } from '../components/sessions/index.ts'

/** Asks for another name, in a dialog. */
export async function renameSession(workbench: Workbench, session: SessionSummary): Promise<void> {
  const name = await workbench.ask({
    title: i18n.t('command.renameSession'),
    initialValue: session.title,
    maxLength: MAX_TITLE_LENGTH,
    confirmLabel: i18n.t('common.save'),
  })
  if (name && name !== session.title) await changeSessionTitle(workbench, session, name)
}

/** Gives a session another name, and with it the plan that it works on: people see the two as one. */
export async function changeSessionTitle({ now }: Workbench, session: SessionSummary, name: string): Promise<void> {
  const { id, title, projectId, planId } = session
  await sessionActions.rename(id, name)
  if (!projectId || !planId || !now().permissions.includes('project:refine')) return
  const plans = plansOf(projectId)
  if (!plans.current) await plans.reload()
  const plan = plans.current?.find((candidate) => candidate.id === planId)
  // Only if both had the same name before.
  if (plan?.title === title) await plans.operations.update(planId, { title: name })
}

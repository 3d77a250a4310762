import type {
  Automation,
  AutomationCreateInput,
  AutomationUpdateInput,
  ScheduleDescription,
} from '@loomdesk/ipc/areas/scheduler'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { describeProjectAutomation } from '../../../../shared/projectAutomation.ts'
import { i18n } from '../../i18n/index.ts'
import { invoke, Refusal } from '../../ipc/index.ts'
import { Store, tellFailure } from '../../store/index.ts'
import { automationList, automationOf } from './automationStore.ts'

/** The session in which a change is confirmed. */
type Approver = Pick<SessionSummary, 'id' | 'projectPath'> | null

/** The sessions in which changes wait to be confirmed. */
export const confirmingSessions = new Store<readonly string[]>([])

type Known = Pick<Automation, 'scheduleId' | 'revision'>

export async function setEnabled({ scheduleId, revision }: Known, isOn: boolean, approver: Approver): Promise<void> {
  const channel = isOn ? 'scheduler:resume' : 'scheduler:pause'
  const changed = await confirm(approver, scheduleId, (approval) =>
    invoke(channel, { scheduleId, expectedRevision: revision, ...approval }),
  )
  publish(changed)
}

/** Runs the automation now. When this resolves, it has begun or waits for its turn. */
export async function runNow(scheduleId: string, approver: Approver): Promise<void> {
  await confirm(approver, scheduleId, (approval) => invoke('scheduler:run', { scheduleId, ...approval }))
}

export async function remove({ scheduleId, revision }: Known, approver: Approver): Promise<void> {
  await confirm(approver, scheduleId, (approval) =>
    invoke('scheduler:delete', { scheduleId, expectedRevision: revision, ...approval }),
  )
  const others = automationList.getState().value?.filter((automation) => automation.scheduleId !== scheduleId)
  if (others) automationList.publish(others)
}

type NewAutomation = Omit<AutomationCreateInput, 'approvalSessionId' | 'owner' | 'policy' | 'target' | 'workspaceRoot'>

/** Makes one for the project of the session. */
export async function create(automation: NewAutomation, approver: Approver): Promise<Automation> {
  const { timezone, tools = [] } = automation
  const created = await confirm(approver, undefined, (approval, { projectPath }) => {
    if (!projectPath) throw new Error(i18n.t('automations.needsProject'))
    return invoke('scheduler:create', {
      ...automation,
      tools,
      ...describeProjectAutomation(projectPath, timezone),
      ...approval,
    })
  })
  publish(created)
  return created
}

type Changes = Omit<AutomationUpdateInput, 'approvalSessionId' | 'expectedRevision' | 'scheduleId'>

/** What is absent stays as it is. */
export async function update(
  { scheduleId, revision }: Known,
  changes: Changes,
  approver: Approver,
): Promise<Automation> {
  const changed = await confirm(approver, scheduleId, (approval) =>
    invoke('scheduler:update', { ...changes, scheduleId, expectedRevision: revision, ...approval }),
  )
  publish(changed)
  return changed
}

/** What a time in words stands for, where the person is. */
export function describeSchedule(description: string): Promise<ScheduleDescription> {
  const { timeZone: timezone } = Intl.DateTimeFormat().resolvedOptions()
  const locale = i18n.language === 'es' ? 'es' : 'en'
  return invoke('scheduler:describe', { description, timezone, locale })
}

/** The person has thought better of it when they were asked. */
class DeclinedError extends Error {}

/** Tells the person when a change has failed, unless they have stopped it themselves. */
export function tellChange(change: Promise<void>, title: string): Promise<void> {
  const unlessDeclined = change.catch((error: unknown) => {
    if (!(error instanceof DeclinedError)) throw error
  })
  return tellFailure(unlessDeclined, title)
}

/** Whether the main process has refused something for that reason. Some answers carry it only in their words. */
export function isRefusedFor(error: unknown, code: string): boolean {
  if (error instanceof Refusal && error.code.endsWith(code)) return true
  return error instanceof Error && error.message.includes(code)
}

async function confirm<Answer>(
  approver: Approver,
  scheduleId: string | undefined,
  send: (approval: { approvalSessionId: string }, session: NonNullable<Approver>) => Promise<Answer>,
): Promise<Answer> {
  if (!approver) throw new Error(i18n.t('automations.needsSession'))
  const { id } = approver
  confirmingSessions.set([...confirmingSessions.getState(), id])
  try {
    return await send({ approvalSessionId: id }, approver)
  } catch (error) {
    if (isRefusedFor(error, 'was denied.')) {
      throw new DeclinedError(i18n.t('automations.declined'), { cause: error })
    }
    const isOutdated =
      isRefusedFor(error, 'SCHEDULER_REVISION_CONFLICT') || isRefusedFor(error, 'reload before retrying')
    if (!isOutdated) throw error
    // Read again, so that the next attempt builds on what is stored.
    void automationList.reload()
    if (scheduleId !== undefined) void automationOf(scheduleId).reload()
    throw new Error(i18n.t('automations.conflict'), { cause: error })
  } finally {
    const waiting = confirmingSessions.getState()
    confirmingSessions.set(waiting.toSpliced(waiting.indexOf(id), 1))
  }
}

function publish(changed: Automation): void {
  const known = automationList.getState().value
  if (!known) return
  const others = known.filter(({ scheduleId }) => scheduleId !== changed.scheduleId)
  automationList.publish([...others, changed])
}

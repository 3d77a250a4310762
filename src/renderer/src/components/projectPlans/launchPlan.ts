import { formatError } from '@loomdesk/engine-shared/browser'
import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import type { Workbench } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { invoke, Refusal } from '../../ipc/index.ts'
import { newId, pushToast } from '../../store/index.ts'
import { expectProjectResult } from '../projects/index.ts'
import { runOf } from '../sessions/index.ts'
import { HeldPlanDialog } from './HeldPlanDialog.tsx'
import { MissingCommitDialog } from './MissingCommitDialog.tsx'

interface PlanLaunch {
  projectId: string
  plan: ProjectPlan
  /** To agree on the plan with the agent first. */
  isRefining?: boolean
}

/** The plans whose copy is being made. A second press must not tell the agent twice to begin. */
const underWay = new Set<string>()

/** The refusals of a folder of which no copy can be made, because it has no commit. */
const withoutCommit = ['git.noRepository', 'worktree.noCommit']

/** Opens the session that works on the plan, and lets its agent begin, or go on where it has stopped. */
export async function launchPlan(workbench: Workbench, launch: PlanLaunch): Promise<void> {
  const { projectId, plan } = launch
  if (underWay.has(plan.id)) return
  underWay.add(plan.id)
  try {
    await launchAgent(workbench, launch)
  } catch (error) {
    const onStart = () => void launchPlan(workbench, launch)
    const holder = await findHolder(projectId, plan.id).catch(() => undefined)
    if (holder) workbench.openDialog(HeldPlanDialog, { projectId, plan: holder, onStart })
    else if (error instanceof Refusal && withoutCommit.includes(error.code)) {
      workbench.openDialog(MissingCommitDialog, { reason: error.message, onStart })
    } else pushToast({ title: i18n.t('projectPlans.launchFailed'), description: formatError(error) })
  } finally {
    underWay.delete(plan.id)
  }
}

async function launchAgent(workbench: Workbench, { projectId, plan, isRefining = false }: PlanLaunch): Promise<void> {
  const before = workbench.now()
  const { project } = await expectProjectResult(invoke('project:get', { projectId }))
  const projectPath = project.repoPath
  if (!projectPath) throw new Error(i18n.t('projectPlans.noFolder'))
  // Copies are made on this computer alone.
  const place = { projectPath, environmentId: 'local' }
  const { sessionId } = await invoke('session:projectStart', { projectId, planId: plan.id, ...place })
  const now = workbench.now()
  // A copy takes its time, and whoever has gone on meanwhile would write to the wrong agent.
  const isThere = now.session?.id === before.session?.id && now.projectItem === before.projectItem
  if (isThere) workbench.openSession(sessionId)
  const turns = await invoke('session:readTurns', { sessionId })
  const { isPhone, session } = workbench.now()
  if (!isPhone && session?.id === sessionId) workbench.openPanel('plan')
  if (runOf(sessionId).getState().busy) return
  if (turns.length > 0 && plan.phase !== 'refinar') {
    await invoke('session:planContinueNow', { sessionId })
    return
  }
  const { prompt } = await expectProjectResult(
    invoke('session:projectLaunchPrompt', {
      projectId,
      sessionId: plan.id,
      executionSessionId: sessionId,
      autonomo: false,
      refinar: isRefining,
    }),
  )
  const text = i18n.t(isRefining ? 'projectPlans.refineMessage' : 'projectPlans.startMessage', { title: plan.title })
  const clientMessageId = newId()
  await runOf(sessionId).whileSending({ clientMessageId, text }, () =>
    invoke('session:send', { sessionId, text: prompt + text, clientMessageId }),
  )
}

/** The plan as it is now, where somebody else has it. */
async function findHolder(projectId: string, planId: string): Promise<ProjectPlan | undefined> {
  const [answer, { user }] = await Promise.all([invoke('session:projectPlans', { projectId }), invoke('auth:status')])
  const plan = answer.ok ? answer.plans.find(({ id }) => id === planId) : undefined
  const isHeld = Date.parse(plan?.reservedUntil ?? '') > Date.now() && plan?.reservedBy !== user?.id
  return isHeld ? plan : undefined
}

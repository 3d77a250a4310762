import { projectPlanChannels } from '@loomdesk/ipc/areas/project'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { PlanSessions } from './planSessions.ts'
import type { ProjectService } from './projectService.ts'
import type { ProjectStore } from './projectStore.ts'

interface Needs extends Pick<ServiceBase, 'broadcast'> {
  service: ProjectService
  store: ProjectStore
  planSessions: PlanSessions
}

/** In these channels, `sessionId` is the id of the plan. */
export function buildPlanHandlers({ service, store, planSessions, broadcast }: Needs) {
  /** Tells all interfaces once the service has taken the change. */
  async function follow<Answer extends { ok: boolean }>(projectId: string, writing: Promise<Answer>): Promise<Answer> {
    const answer = await writing
    if (answer.ok) broadcast({ kind: 'plans-updated', payload: { projectId } })
    return answer
  }

  return serve(projectPlanChannels, {
    async 'session:projectPlans'({ projectId }) {
      const answer = await service.plans(projectId)
      const stored = answer.ok
        ? store.writeSessionSnapshots(projectId, answer.plans)
        : answer.error === 'offline' && store.readSessionSnapshots(projectId)
      return stored ? { ok: true as const, plans: stored.plans, lastSyncedAt: stored.lastSyncedAt } : answer
    },
    'session:projectCreate': (input) => follow(input.projectId, service.createPlan(input)),
    async 'session:projectUpdate'({ sessionId: planId, ...patch }) {
      const answer = await follow(patch.projectId, service.updatePlan({ ...patch, planId }))
      if (answer.ok && answer.plan.flags.includes('pausado')) await planSessions.stop(planId)
      return answer
    },
    async 'session:projectRemove'({ projectId, sessionId: planId }) {
      planSessions.requireRest(planId)
      const answer = await follow(projectId, service.deletePlan({ projectId, planId }))
      if (answer.ok) planSessions.unlink(planId)
      return answer
    },
    'session:projectReserve': ({ projectId, sessionId: planId }) =>
      follow(projectId, service.reservePlan({ projectId, planId })),
    'session:projectRelease': ({ projectId, sessionId: planId }) =>
      follow(projectId, service.releasePlan({ projectId, planId })),
    async 'session:projectHandOver'({ projectId, sessionId: planId, summary }) {
      // An agent that went on would take the plan back with the end of its turn.
      await planSessions.stop(planId)
      return follow(projectId, service.handOverPlan({ projectId, planId, summary }))
    },
  })
}

import { projectPlanChannels } from '@loomdesk/ipc/areas/project'
import { serve } from '../ipc/index.ts'
import type { PlanReservations } from './planReservations.ts'
import type { PlanSessions } from './planSessions.ts'
import type { PlanUploads } from './planUploads.ts'
import type { ProjectMirror } from './projectMirror.ts'
import type { ProjectService } from './projectService.ts'

interface Needs {
  service: ProjectService
  mirror: ProjectMirror
  planSessions: PlanSessions
  reservations: PlanReservations
  uploads: PlanUploads
}

/** In these channels, `sessionId` is the id of the plan. */
export function buildPlanHandlers({ service, mirror, planSessions, reservations, uploads }: Needs) {
  return serve(projectPlanChannels, {
    'session:projectPlans': ({ projectId }) => mirror.readPlans(projectId),
    'session:projectCreate': (input) => mirror.followPlans(input.projectId, service.createPlan(input)),
    async 'session:projectUpdate'({ sessionId: planId, ...patch }) {
      const answer = await mirror.followPlans(patch.projectId, service.updatePlan({ ...patch, planId }))
      if (answer.ok && answer.plan.flags.includes('pausado')) await planSessions.stop(planId)
      return answer
    },
    async 'session:projectRemove'({ projectId, sessionId: planId }) {
      planSessions.requireRest(planId)
      const answer = await mirror.followPlans(projectId, service.deletePlan({ projectId, planId }))
      if (answer.ok) {
        await uploads.removePlan(planId)
        planSessions.unlink(planId)
      }
      return answer
    },
    'session:projectReserve': ({ projectId, sessionId: planId }) =>
      mirror.followPlans(projectId, reservations.reserve({ projectId, planId })),
    // An agent that went on would take the plan back with the end of its turn.
    async 'session:projectRelease'({ projectId, sessionId: planId }) {
      await planSessions.stop(planId)
      return mirror.followPlans(projectId, reservations.release({ projectId, planId }))
    },
    async 'session:projectHandOver'({ projectId, sessionId: planId, summary }) {
      await planSessions.stop(planId)
      return mirror.followPlans(projectId, reservations.handOver({ projectId, planId }, summary))
    },
  })
}

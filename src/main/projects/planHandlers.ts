/*
 * Answers the IPC calls about the plans of a project. A change to the list of plans goes to the
 * service and through the mirror, and what it means for this computer, such as stopped sessions or
 * shared tasks, follows only after the service has agreed. Release and hand-over work the other
 * way round and stop the sessions first.
 */
import { projectPlanChannels } from '@loomdesk/ipc/areas/project'
import { serve } from '../ipc/index.ts'
import type { PlanSessions } from './planSessions.ts'
import type { ProjectMirror } from './projectMirror.ts'
import type { ProjectPlans } from './projectPlans.ts'
import type { ProjectService } from './projectService.ts'

interface Needs {
  service: ProjectService
  mirror: ProjectMirror
  planSessions: PlanSessions
  plans: ProjectPlans
}

/** Serves the plans of projects. In these channels, `sessionId` is the id of the plan. */
export function buildPlanHandlers({ service, mirror, planSessions, plans }: Needs) {
  const { reservations, uploads } = plans
  return serve(projectPlanChannels, {
    // The tasks of a plan are read when somebody opens it: a project can have many plans.
    async 'session:projectPlans'({ projectId }) {
      const answer = await mirror.readPlans(projectId)
      // A cached list can be out of date, so only a fresh one may complete a sharing that was cut
      // short.
      if (answer.ok && !answer.cached) await plans.finishSharing(projectId, answer.plans)
      return answer
    },
    async 'session:projectCreate'(input) {
      const { projectId, sessionId: planId } = input
      const owner = planSessions.findOwner(planId)
      // The owner must be in this very project and not be linked to a plan yet. A chat outside of
      // projects has no `projectId`, which differs from the given one, so it gets 'conflict'.
      if (owner && (owner.projectId !== projectId || owner.planId !== undefined)) {
        return { ok: false as const, error: 'conflict' as const }
      }
      const answer = await mirror.followPlans(projectId, service.createPlan(input))
      if (answer.ok && owner) await plans.share({ projectId, planId })
      return answer
    },
    async 'session:projectUpdate'({ sessionId: planId, ...patch }) {
      const answer = await mirror.followPlans(patch.projectId, service.updatePlan({ ...patch, planId }))
      // Looks at the flags after the change, so renaming a plan that is already paused stops its
      // sessions too.
      if (answer.ok && answer.plan.flags.includes('pausado')) await planSessions.stop(planId)
      return answer
    },
    async 'session:projectRemove'({ projectId, sessionId: planId }) {
      // Comes before the request, so that a refusal leaves the plan untouched.
      planSessions.requireRest(planId)
      const answer = await mirror.followPlans(projectId, service.deletePlan({ projectId, planId }))
      if (answer.ok) {
        await uploads.removePlan(planId)
        planSessions.unlink(planId)
      }
      return answer
    },
    'session:projectReserve': ({ projectId, sessionId: planId }) => reservations.reserve({ projectId, planId }),
    // An agent that went on would take the plan back with the end of its turn.
    async 'session:projectRelease'({ projectId, sessionId: planId }) {
      await planSessions.stop(planId)
      return reservations.release({ projectId, planId })
    },
    async 'session:projectHandOver'({ projectId, sessionId: planId, summary }) {
      await planSessions.stop(planId)
      return reservations.handOver({ projectId, planId }, summary)
    },
  })
}

/*
 * Wires two helpers over the same needs: one decides which session works on a plan, the other
 * publishes finished tasks. The session module applies the plan rules to sends, the channels serve
 * starts and launch prompts, and `dispose` waits for publications under way.
 */
import { projectLaunchChannels } from '@loomdesk/ipc/areas/project'
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import { serve } from '../../ipc/index.ts'
import type { SessionModule } from '../../sessions/index.ts'
import { PlanLaunches, type PlanLaunchNeeds } from './planLaunches.ts'
import { type PublicationNeeds, TaskPublications } from './taskPublications.ts'

/** Opens what lets agents work on the plans of projects, each in a copy of its own. */
export function openPlanLaunches(needs: PlanLaunchNeeds & PublicationNeeds) {
  const launches = new PlanLaunches(needs)
  const publications = new TaskPublications(needs)
  const findPlan = (sessionId: string) => launches.findPlan(needs.sessions.store.requireRecord(sessionId))
  const sessionModule: SessionModule = {
    async aroundSend({ sessionId }, deliver) {
      const planId = findPlan(sessionId)
      // Sends in the copy of one plan queue behind the lock that `start` also takes; a session
      // without a plan skips it.
      return planId === undefined ? deliver() : launches.whileAlone(planId, deliver)
    },
    preflight({ sessionId }) {
      const planId = findPlan(sessionId)
      // `requireFreePlan` throws, which is how a second session is turned away.
      if (planId !== undefined) launches.requireFreePlan(planId, sessionId)
    },
    listNotices: (sessionId) => publications.listNotices(sessionId),
  }
  return {
    launches,
    sessionModule,
    channels: serve(projectLaunchChannels, {
      'session:projectStart': (request) => launches.start(request),
      'session:projectLaunchPrompt': (request) => launches.buildPrompt(request),
    }),
    publishTasks: (planId: string, tasks: readonly PlanItem[]) => publications.publish(planId, tasks),
    // Behind the last task of a plan, nothing else would publish it.
    dispose: () => publications.settle(),
  }
}

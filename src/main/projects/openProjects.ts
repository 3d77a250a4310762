/*
 * Builds the parts that handle shared projects and their plans, and hands out what the rest of the
 * application plugs in: a module for sessions, IPC channels and a cleanup step for deleted
 * projects. The parts are built in the order in which they need each other. Requests go out
 * through one client, which is wrapped further down so that reserving and releasing a plan passes
 * through the local reservations. `start` sets off the periodic renewal and the waiting uploads,
 * and `dispose` shuts both parts down.
 */
import { projectSessionChannels } from '@loomdesk/ipc/areas/project'
import type { AskAccountsService } from '../account/index.ts'
import { serve } from '../ipc/index.ts'
import { activeOrganization } from '../permissions/index.ts'
import type { openPlans, SharedPlan } from '../plans/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { openChecklists } from './checklists/openChecklists.ts'
import { describeMembership } from './describeMembership.ts'
import { buildPlanHandlers } from './planHandlers.ts'
import { PlanSessions } from './planSessions.ts'
import { ProjectAccess } from './projectAccess.ts'
import { buildProjectHandlers } from './projectHandlers.ts'
import { ProjectLists } from './projectLists.ts'
import { ProjectMembership } from './projectMembership.ts'
import { ProjectMirror } from './projectMirror.ts'
import { describeNoteTool } from './projectNoteTool.ts'
import { ProjectPlans } from './projectPlans.ts'
import { createProjectService } from './projectService.ts'
import { ProjectStore } from './projectStore.ts'
import { createProjectTools } from './projectTools.ts'

interface Needs extends ServiceBase {
  ask: AskAccountsService
  resolveAccountId(): string | undefined
  sessions: Pick<SessionManager, 'access' | 'activity' | 'changes' | 'endings' | 'engines' | 'store'>
  plans: Pick<ReturnType<typeof openPlans>, 'followEdit' | 'store'>
}

/** Opens the projects that the people of an organization share, and their plans. */
export function openProjects(needs: Needs) {
  const { config, plans, sessions } = needs
  const client = createProjectService(needs)
  const store = new ProjectStore(needs)
  const mirror = new ProjectMirror({ ...needs, service: client, store })
  // Gets the plain client: `PlanReservations` itself calls `reservePlan` on its service, so the
  // wrapped one below would lead back into it without end.
  const projectPlans = new ProjectPlans({
    ...needs,
    service: client,
    mirror,
    store,
    plans: plans.store,
    announceChange: (planId) => void plans.followEdit(planId),
    announcePlans: (projectId) => needs.broadcast({ kind: 'plans-updated', payload: { projectId } }),
  })
  const { reservations, uploads } = projectPlans
  /** The client, but a reservation also brings the plan to how others have left it. */
  const service = {
    ...client,
    // Whoever reserves through `service` thereby also leaves an entry in the local reservations,
    // which later renewals rely on.
    reservePlan: (plan: SharedPlan) => reservations.reserve(plan),
    releasePlan: (plan: SharedPlan) => reservations.release(plan),
  }
  const access = new ProjectAccess({ ...needs, service })
  const planSessions = new PlanSessions({ ...needs, reservations })
  const membership = new ProjectMembership({ ...needs, access, reservations })
  const checklists = openChecklists({ ...needs, service })
  const lists = new ProjectLists({ ...needs, service })
  const common = { ...needs, service, store, lists, mirror, planSessions }
  const sessionModule: SessionModule = {
    ...planSessions.createSessionModule(),
    // The organization is passed as a function, so the tools can look up the active one when they
    // run instead of keeping the one they were built with.
    tools: (sessionId) =>
      createProjectTools({ ...common, resolveOrganizationId: () => config.get(activeOrganization) }, sessionId),
    lateTools: (sessionId) => [checklists.describeTools(sessionId), describeNoteTool(common, sessionId)],
    extensions: (sessionId) => [
      {
        name: 'projects',
        setup(api) {
          // Written anew for each turn, since conversations join projects and leave them.
          api.registerRule({
            id: 'projects:membership',
            // A session without a record counts as one outside of projects.
            content: () => describeMembership(sessions.store.rawRecord(sessionId)?.projectId),
          })
        },
      },
    ],
  }
  return {
    service,
    store,
    mirror,
    access,
    plans: projectPlans,
    sessionModule,
    projectRemoval: {
      name: 'plans',
      async remove(projectId: string) {
        // A plan may be known from the snapshot, from the uploads, or from both. With a and b in
        // the snapshot and b and c in the uploads, the set gives a, b and c, each removed once.
        // Without a snapshot, the uploads alone decide.
        const { plans: listed = [] } = store.readSessionSnapshots(projectId) ?? {}
        for (const id of new Set([...listed.map((plan) => plan.id), ...uploads.listPlans(projectId)])) {
          await plans.store.deletePlan(id)
          await uploads.removePlan(id)
        }
      },
    },
    channels: {
      ...buildProjectHandlers(common),
      ...buildPlanHandlers({ ...common, plans: projectPlans }),
      ...checklists.channels,
      ...serve(projectSessionChannels, {
        'session:attachToProject': ({ sessionId, projectId }) => membership.attach(sessionId, projectId),
        'session:detachFromProject': ({ sessionId }) => membership.detach(sessionId),
      }),
    },
    start() {
      planSessions.start()
      // Not awaited, so starting does not depend on how fast the network is.
      void uploads.send()
    },
    dispose() {
      planSessions.dispose()
      uploads.dispose()
    },
  }
}

import type { AskAccountsService } from '../account/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { openChecklists } from './checklists/openChecklists.ts'
import { buildPlanHandlers } from './planHandlers.ts'
import { PlanSessions } from './planSessions.ts'
import { ProjectAccess } from './projectAccess.ts'
import { buildProjectHandlers } from './projectHandlers.ts'
import { ProjectLists } from './projectLists.ts'
import { createProjectService } from './projectService.ts'
import { ProjectStore } from './projectStore.ts'

interface Needs extends ServiceBase {
  ask: AskAccountsService
  resolveAccountId(): string | undefined
  sessions: Pick<SessionManager, 'changes' | 'endings' | 'store'>
}

/** Opens the projects that the people of an organization share, and their plans. */
export function openProjects(needs: Needs) {
  const service = createProjectService(needs)
  const store = new ProjectStore(needs)
  const access = new ProjectAccess({ ...needs, service })
  const planSessions = new PlanSessions(needs)
  const checklists = openChecklists({ ...needs, service })
  const sessionModule: SessionModule = { lateTools: (sessionId) => [checklists.describeTools(sessionId)] }
  return {
    service,
    store,
    access,
    planSessions,
    sessionModule,
    channels: {
      ...buildProjectHandlers({ ...needs, service, store, lists: new ProjectLists({ ...needs, service }) }),
      ...buildPlanHandlers({ ...needs, service, store, planSessions }),
      ...checklists.channels,
    },
  }
}

import type { PlanItem, PlanRevision } from '@loomdesk/ipc/areas/plan'

/** A plan that belongs to a project. */
export interface SharedPlan {
  projectId: string
  planId: string
}

/** What the plans of projects need beyond this computer, where several people see them and one at a time works on them. */
export interface SharedPlans {
  /** The plans of all projects that this computer knows, whoever has read them. Fails when it cannot tell. */
  listPlans(): string[]
  /** Brings the plan to how others have left it. Fails unless the account may see it. */
  open(plan: SharedPlan): Promise<void>
  /** Brings the plan to how others have left it, also when this computer has lost its copy. */
  refresh(plan: SharedPlan): Promise<void>
  /** The project's folder on this computer. */
  readFolder(projectId: string): Promise<string | undefined>
  /** Keeps the plan for this account. Fails while somebody else has it. */
  reserve(plan: SharedPlan): Promise<void>
  /** Fails unless this account has reserved the plan. */
  requireReservation(plan: SharedPlan): Promise<void>
  /** Notes a change that is about to be made, so that others get it, whatever becomes of this process. */
  keepChange(planId: string, revision: PlanRevision, before: readonly PlanItem[]): Promise<void>
}

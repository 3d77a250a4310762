/*
 * Shares one list of plans per project among all who show it, and offers the operations that
 * change it. `plansOf` finds the reading by project id, and `useProjectPlans` subscribes a
 * component to it. An operation sends its request, lets `expectProjectResult` throw on a refusal,
 * and only then touches the list: with the whole list from the answer, with one replaced plan, or
 * by reading again.
 */
import type { ChannelInput } from '@loomdesk/ipc'
import type { ProjectPlan, ProjectResult } from '@loomdesk/ipc/areas/project'
import { invoke, onEvent } from '../../ipc/index.ts'
import { newId, storePerKey } from '../../store/index.ts'
import { expectProjectResult } from './projectFailure.ts'
import { ProjectReading, useProjectReading } from './projectReading.ts'

/**
 * The two ids are left out because `update` sets them itself and spreads the changes after them.
 */
type PlanChanges = Omit<ChannelInput<'session:projectUpdate'>, 'projectId' | 'sessionId'>

/**
 * One array for all renders, so that an unread list does not look like a new value each time.
 */
const none: readonly ProjectPlan[] = []

/**
 * The plans that a project's people share, the same for everybody who shows them, and what can be done with them. Each
 * operation fails with the reason, and then the list stays as it was.
 */
export function useProjectPlans(projectId: string, projectPath?: string | null) {
  const plans = plansOf(projectId)
  // Set before the subscription below, so a reading that starts there can carry it. A caller
  // without a path leaves the one that another has set.
  if (projectPath) plans.projectPath = projectPath
  const { value, ...state } = useProjectReading(plans)
  return { plans: value ?? none, ...state, ...plans.operations }
}

class ProjectPlans extends ProjectReading<readonly ProjectPlan[]> {
  /** With it the main process has the tasks of the plans ready for who opens one. */
  projectPath: string | undefined
  readonly operations

  constructor(projectId: string) {
    super({
      read: async () => {
        // Looked up at each reading, not once in the constructor, so a path that is set later
        // still counts.
        const { projectPath } = this
        return (await expectProjectResult(invoke('session:projectPlans', { projectId, projectPath }))).plans
      },
      follow: (onChange) =>
        onEvent((event) => {
          if (event.kind === 'plans-updated' && event.payload.projectId === projectId) onChange()
        }),
      place: 'listed',
    })

    const takeList = async (answer: Promise<ProjectResult<{ plans: ProjectPlan[] }>>) =>
      this.take((await expectProjectResult(answer)).plans)
    const takePlan = async (answer: Promise<ProjectResult<{ plan: ProjectPlan }>>) => {
      const { plan } = await expectProjectResult(answer)
      // Without a list there is nothing to replace, and one plan must not pass for all of them.
      // With plans p and q, an answer for q gives p and the new q in the same order; an unknown id
      // adds nothing.
      if (this.current) this.take(this.current.map((other) => (other.id === plan.id ? plan : other)))
    }
    // For answers that bring no plan: the list has to be read again to show the change.
    const reloadAfter = async (answer: Promise<ProjectResult>) => {
      await expectProjectResult(answer)
      await this.reload()
    }
    this.operations = {
      reload: this.reload,
      /** Answers its id. */
      async create(title: string, description?: string): Promise<string> {
        // The id is made here and sent along, so it can be returned without searching the list for
        // the new plan.
        const sessionId = newId()
        await takeList(invoke('session:projectCreate', { projectId, sessionId, title, description }))
        return sessionId
      },
      update: (planId: string, changes: PlanChanges) =>
        takePlan(invoke('session:projectUpdate', { projectId, sessionId: planId, ...changes })),
      remove: (planId: string) => takeList(invoke('session:projectRemove', { projectId, sessionId: planId })),
      reserve: (planId: string) => reloadAfter(invoke('session:projectReserve', { projectId, sessionId: planId })),
      release: (planId: string) => reloadAfter(invoke('session:projectRelease', { projectId, sessionId: planId })),
      handOver: (planId: string, summary: string) =>
        takePlan(invoke('session:projectHandOver', { projectId, sessionId: planId, summary })),
    }
  }
}

export const plansOf = storePerKey((projectId) => new ProjectPlans(projectId))

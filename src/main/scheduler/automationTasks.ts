import { slugifyCronSpecName } from '@loomdesk/engine-core/automations'
import { localizedError } from '@loomdesk/ipc'
import type { Automation, AutomationTask, WorkflowLink } from '@loomdesk/ipc/areas/scheduler'
import type { WorkflowStore } from '../workflows/index.ts'

interface Needs {
  workflows: Pick<WorkflowStore, 'deleteAutomationOwned' | 'list' | 'listVersions' | 'markAutomationOwned' | 'save'>
  now(): number
}

type Owned = Pick<Automation, 'name' | 'owner' | 'workflow'>

/**
 * Says what automations do. Each one with tasks has a workflow of its own, of which every change is a new version, so that a run
 * goes on with the tasks that it has begun.
 */
export class AutomationTasks {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Publishes the tasks and has the automation stored with them, or neither. */
  async publish<T>(
    { name, owner, workflow }: Owned,
    tasks: readonly AutomationTask[],
    save: (workflow: WorkflowLink) => T,
  ): Promise<T> {
    const { workflows, now } = this.#needs
    const ownerId = owner?.id ?? ''
    const id = this.#isOwned(workflow, ownerId) ? workflow.workflowId : `${slugifyCronSpecName(name)}-${now()}`
    // The agent and the model are those of the run's session.
    const steps = [...tasks]
    const rows = await workflows.save({ id, version: 1, name, profileId: 'session', modelId: 'session', steps })
    // The newest version comes first.
    const published = rows.find((row) => row.id === id)
    if (!published) {
      throw new Error(`El almacén de tareas no ha devuelto ninguna versión de "${id}" después de guardarlas.`)
    }
    const { version } = published
    await workflows.markAutomationOwned(id, version, ownerId)
    try {
      return save({ workflowId: id, version })
    } catch (error) {
      await workflows.deleteAutomationOwned(id, version, ownerId).catch((cause: unknown) => {
        const place = `las tareas "${id}" v${version} que ya se habían publicado`
        const message = `No se pudo guardar la automatización "${name}" y tampoco retirar ${place}. Hay que retirarlas a mano.`
        throw localizedError(message, 'automationFailures.tasks-left', { name, id }, cause)
      })
      throw error
    }
  }

  /** Removes the tasks that an automation has had, unless another one runs them. What a person has made stays. */
  async release({ owner, workflow }: Owned, isUsed: (workflow: WorkflowLink) => boolean): Promise<void> {
    if (!this.#isOwned(workflow, owner?.id ?? '')) return
    const { workflowId } = workflow
    const versions = this.#needs.workflows
      .listVersions(workflowId)
      .filter((version) => !isUsed({ workflowId, version }))
    for (const version of versions) {
      await this.#needs.workflows.deleteAutomationOwned(workflowId, version, owner?.id ?? '')
    }
  }

  #isOwned(workflow: WorkflowLink | undefined, ownerId: string): workflow is WorkflowLink {
    const { provenance } =
      this.#needs.workflows
        .list()
        .find(({ id, version }) => id === workflow?.workflowId && version === workflow.version) ?? {}
    return provenance?.kind === 'automation' && provenance.ownerId === ownerId
  }
}

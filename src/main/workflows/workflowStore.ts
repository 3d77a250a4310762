/*
 * Keeps numbered versions of workflow definitions in one JSON file and answers with rows for
 * display. Methods that alter something pass a function to #change, which applies it to the stored
 * definitions, writes the result and lists the workflows anew. Reading goes through #read, which
 * adjusts the budget on copies. While the file is parsed, each entry is validated, and the numbers
 * of those that fail are remembered so that save can count past them.
 */
import { compileWorkflowScript, InMemoryWorkflowRegistry, validateWorkflow } from '@loomdesk/engine-core/workflows'
import { formatError, isRecord, type WorkflowDefinition, type WorkflowProvenance } from '@loomdesk/engine-shared'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import { localizedError } from '@loomdesk/ipc'
import type { WorkflowRow, WorkflowSaveInput } from '@loomdesk/ipc/areas/workflow'
import { z } from 'zod'

/**
 * Counts the version that is being saved. Older ones that have a user come on top of it.
 */
const KEPT_VERSIONS = 20
const DEFAULT_CAP = 20

interface Needs {
  /** "workflows.json". */
  path: string
  /** Told of a damaged file, and of workflows that cannot be read. Their versions stay in the file. */
  warn(facts: object, message: string): void
  /** Who still runs this version, such as the name of an automation. It then stays. */
  findUser?(workflowId: string, version: number): string | undefined
}

interface Contents {
  /**
   * The format of the file, which has nothing to do with the versions of the workflows in it.
   */
  version: 1
  workflows: WorkflowDefinition[]
}

/** The workflows of this computer, each with its newest versions. */
export class WorkflowStore {
  readonly #needs: Needs
  readonly #file: StoredFile<Contents>
  /** The highest version of each workflow that cannot be read. No other one gets its number. */
  readonly #unreadable = new Map<string, number>()

  /**
   * The schema calls back into this instance, so parsing the file also fills #unreadable. The
   * loose object lets top-level keys through that this code does not know, and #change writes them
   * back.
   */
  constructor(needs: Needs) {
    this.#needs = needs
    this.#file = new StoredFile<Contents>(needs.path, {
      schema: z.looseObject({
        version: z.literal(1),
        workflows: z.array(z.custom<WorkflowDefinition>((entry) => this.#isReadable(entry))),
      }),
      empty: { version: 1, workflows: [] },
      onDamage: (damage) => needs.warn(damage, 'The workflows are damaged'),
    })
  }

  /** Lists the workflows by id, each with its newest version first. */
  list(): WorkflowRow[] {
    return toRows(this.#read())
  }

  get(workflowId: string, version: number): WorkflowDefinition | undefined {
    return this.#read().find((one) => one.id === workflowId && one.version === version)
  }

  /** The lowest first. */
  listVersions(workflowId: string): number[] {
    const own = this.#read().filter(({ id }) => id === workflowId)
    return own.map(({ version }) => version).toSorted((a, b) => a - b)
  }

  /**
   * A script that does not compile throws at the call, before there is a promise. A taken id or an
   * invalid definition rejects the promise instead.
   */
  save({ script, isNew = false, ...input }: WorkflowSaveInput): Promise<WorkflowRow[]> {
    const { id, name, profileId, modelId, maxUnitsPerRun = DEFAULT_CAP, maxRunsPerSchedule = DEFAULT_CAP } = input
    // A script takes the place of any steps and graph in the input.
    const { steps, graph } = script === undefined ? input : compileWorkflowScript(script)
    // The number is worked out from the contents that the change receives, not from an earlier
    // read. Otherwise two saves at the same time could choose the same one.
    return this.#change((workflows) => {
      const versions = workflows.filter((one) => one.id === id).map(({ version }) => version)
      if (isNew && versions.length > 0) {
        throw localizedError(`There is already a workflow "${id}".`, 'workflows.idTaken', { id })
      }
      // The first save of an id gets 1. With version 1 readable and 7 unreadable, the next is
      // max(0, 7, 1) + 1 = 8.
      const definition: WorkflowDefinition = {
        id,
        version: Math.max(0, this.#unreadable.get(id) ?? 0, ...versions) + 1,
        name,
        profileId,
        modelId,
        steps,
        ...(graph && { graph }),
        budget: { maxRunsPerSchedule, maxUnitsPerRun },
        // No retries by default: another attempt would repeat the side effects of the first.
        retry: { maxAttempts: 1, backoffMs: 0 },
      }
      // Has to come before the return: a stored definition that fails this check would be hidden
      // as unreadable at the next read.
      validateWorkflow(definition)
      // One place is left for the new version. When 21 is saved over 1 to 20, this holds 20 down
      // to 2, and 1 goes unless somebody runs it.
      const kept = new Set(versions.toSorted((a, b) => b - a).slice(0, KEPT_VERSIONS - 1))
      const isKept = (one: WorkflowDefinition) =>
        one.id !== id || kept.has(one.version) || this.#needs.findUser?.(id, one.version) !== undefined
      return [...workflows.filter(isKept), definition]
    })
  }

  /**
   * A version in use throws at the call, not through the promise. One that does not exist is no
   * error: the filter then removes nothing.
   */
  delete(workflowId: string, version: number): Promise<WorkflowRow[]> {
    const user = this.#needs.findUser?.(workflowId, version)
    if (user !== undefined) throw localizedError(`"${user}" uses this version.`, 'workflows.inUse', { name: user })
    return this.#change((workflows) => workflows.filter((one) => one.id !== workflowId || one.version !== version))
  }

  /** Puts what a plug-in brings now in the place of what it has brought before. */
  replacePluginWorkflows(
    pluginId: string,
    packageVersion: string,
    contributed: readonly WorkflowDefinition[],
  ): Promise<WorkflowRow[]> {
    const provenance: WorkflowProvenance = { kind: 'plugin', pluginId, packageVersion }
    // The registry refuses invalid definitions and repeated versions before the file is touched.
    // The provenance is set last, so it replaces any that a definition brings along.
    const added = new InMemoryWorkflowRegistry(contributed.map((one) => ({ ...one, provenance }))).list()
    return this.#change((workflows) => {
      // What this plug-in brought earlier is left out here, so it may bring the same id and
      // version again. A clash with anybody else's stops the whole replacement.
      const others = workflows.filter(
        (one) => one.provenance?.kind !== 'plugin' || one.provenance.pluginId !== pluginId,
      )
      const isTaken = added.find((one) => others.some(({ id, version }) => id === one.id && version === one.version))
      if (isTaken) throw new Error('workflow_version_already_registered')
      return [...others, ...added]
    })
  }

  removePluginWorkflows(pluginId: string): Promise<WorkflowRow[]> {
    // With nothing contributed, only the removal is left, and the empty package version is stamped
    // on no definition.
    return this.replacePluginWorkflows(pluginId, '', [])
  }

  /**
   * Replaces any provenance that the version had. When there is no such version, the list stays as
   * it is.
   */
  markAutomationOwned(workflowId: string, version: number, ownerId: string): Promise<WorkflowRow[]> {
    const provenance: WorkflowProvenance = { kind: 'automation', ownerId }
    return this.#change((workflows) =>
      workflows.map((one) => (one.id === workflowId && one.version === version ? { ...one, provenance } : one)),
    )
  }

  /** Answers false, and deletes nothing, when the version is not that automation's. */
  async deleteAutomationOwned(workflowId: string, version: number, ownerId: string): Promise<boolean> {
    // Set from inside the filter, so it may be read only after the change has been awaited.
    let isDeleted = false
    await this.#change((workflows) =>
      workflows.filter((one) => {
        const isOwned = one.provenance?.kind === 'automation' && one.provenance.ownerId === ownerId
        const goes = one.id === workflowId && one.version === version && isOwned
        isDeleted ||= goes
        return !goes
      }),
    )
    return isDeleted
  }

  /** Reads the workflows as they run: only those of plug-ins have a limit of steps. */
  #read(): WorkflowDefinition[] {
    // Copies the definition and its budget. #change works on the stored definitions instead, so it
    // does not write this null back over a stored limit.
    return this.#file.read().workflows.map((one) => {
      const hasLimit = one.provenance?.kind === 'plugin'
      return hasLimit ? one : { ...one, budget: { ...one.budget, maxUnitsPerRun: null } }
    })
  }

  async #change(change: (workflows: readonly WorkflowDefinition[]) => WorkflowDefinition[]): Promise<WorkflowRow[]> {
    await this.#file.change((file) => ({ ...file, workflows: change(file.workflows) }))
    return this.list()
  }

  /**
   * Also records what it refuses, which save relies on for its numbers.
   */
  #isReadable(entry: unknown): boolean {
    try {
      validateWorkflow(entry as WorkflowDefinition)
      return true
    } catch (error) {
      const { id, version } = isRecord(entry) ? entry : {}
      // Without both of these there is no number to keep free, so the entry is passed over without
      // a warning.
      if (typeof id !== 'string' || typeof version !== 'number') return false
      // The file is parsed again and again, and this keeps the same entry from being reported each
      // time. After 7 has been noted, 5 is silent, while 5 followed by 7 warns twice.
      if ((this.#unreadable.get(id) ?? 0) < version) {
        this.#unreadable.set(id, version)
        this.#needs.warn({ id, version, reason: formatError(error) }, 'A workflow cannot be read')
      }
      return false
    }
  }
}

function toRows(definitions: readonly WorkflowDefinition[]): WorkflowRow[] {
  // Sorts a copy. Versions are compared only when the ids are equal, since localeCompare then
  // gives 0.
  return definitions
    .toSorted((a, b) => a.id.localeCompare(b.id) || b.version - a.version)
    .map(({ id, version, name, modelId, steps, graph, budget, provenance }) => ({
      id,
      version,
      name,
      modelId,
      steps,
      ...(graph && { graph }),
      maxUnitsPerRun: budget.maxUnitsPerRun,
      maxRunsPerSchedule: budget.maxRunsPerSchedule,
      ...(provenance && { provenance }),
    }))
}

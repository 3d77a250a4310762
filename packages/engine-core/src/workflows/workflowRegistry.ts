/*
 * Keeps workflow definitions in memory under their id and version, validating each before it is
 * stored. Copies are made on the way in and on the way out, and the constructor registers its
 * definitions through the same checks as later calls.
 */
import type { WorkflowDefinition } from '@loomdesk/engine-shared'
import { validateWorkflow } from './validateWorkflow.ts'

/** The versions of workflows. Whoever gets one cannot change what is kept. */
export class InMemoryWorkflowRegistry {
  readonly #definitions = new Map<string, WorkflowDefinition>()

  constructor(definitions: readonly WorkflowDefinition[] = []) {
    for (const definition of definitions) this.register(definition)
  }

  register(definition: WorkflowDefinition): void {
    validateWorkflow(definition)
    const key = keyOf(definition.id, definition.version)
    if (this.#definitions.has(key)) throw new Error('workflow_version_already_registered')
    this.#definitions.set(key, structuredClone(definition))
  }

  get({ workflowId, version }: { workflowId: string; version: number }): WorkflowDefinition | undefined {
    // An unknown version gives undefined, since cloning undefined yields undefined.
    return structuredClone(this.#definitions.get(keyOf(workflowId, version)))
  }

  /** By id, the lowest version first. */
  list(workflowId?: string): WorkflowDefinition[] {
    return [...this.#definitions.values()]
      .filter(({ id }) => workflowId === undefined || id === workflowId)
      .toSorted((a, b) => a.id.localeCompare(b.id) || a.version - b.version)
      .map((definition) => structuredClone(definition))
  }
}

function keyOf(id: string, version: number): string {
  // The version is a number and holds no colon, so an id with colons cannot clash: "a:1" in
  // version 2 becomes "a:1:2".
  return `${id}:${version}`
}

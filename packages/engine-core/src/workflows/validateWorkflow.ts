/*
 * Checks a definition field by field, handing `refuse` a condition that is true for a bad value,
 * along with its code. Steps are checked one by one before the graph that connects them.
 */
import type { WorkflowDefinition, WorkflowStep } from '@loomdesk/engine-shared'
import { refuse, validateGraph } from './workflowGraph.ts'

const MAX_STEPS = 100
const MAX_OBJECTIVE_LENGTH = 8000

/** Refuses a definition that could not be run. The message is a code. */
export function validateWorkflow(definition: WorkflowDefinition): void {
  const { id, version, name, profileId, modelId, provenance, steps, graph, budget, retry, squad } = definition
  refuse(isBlank(id) || !isWhole(version, 1), 'workflow_id_and_positive_version_required')
  refuse([name, profileId, modelId].some(isBlank), 'workflow_identity_required')
  if (provenance?.kind === 'plugin') {
    const isNameless = isBlank(provenance.pluginId) || isBlank(provenance.packageVersion)
    refuse(isNameless, 'workflow_plugin_provenance_required')
  }
  if (provenance?.kind === 'automation') {
    refuse(isBlank(provenance.ownerId), 'workflow_automation_provenance_required')
  }
  // The list needs 1 to 100 steps even where a graph is given.
  refuse(steps.length < 1 || steps.length > MAX_STEPS, 'workflow_steps_out_of_bounds')
  for (const step of steps) validateStep(step)
  if (graph) {
    // Nodes carry steps of their own, which may differ from those in the list.
    for (const node of graph.nodes) if (node.type === 'step') validateStep(node.step)
    validateGraph(graph)
  }
  refuse(!isWhole(budget.maxRunsPerSchedule, 1), 'workflow_schedule_budget_required')
  // Null means no limit, while 0 is refused.
  refuse(budget.maxUnitsPerRun !== null && !isWhole(budget.maxUnitsPerRun, 1), 'workflow_run_budget_required')
  refuse(!isWhole(retry.maxAttempts, 1, 10), 'workflow_retry_attempts_out_of_bounds')
  // NaN is not below 0, so it has to be caught by `isFinite`. No wait at all is allowed.
  refuse(!Number.isFinite(retry.backoffMs) || retry.backoffMs < 0, 'workflow_retry_backoff_invalid')
  if (squad) {
    // `some` is false for an empty list, which is why the length is checked too.
    const isEmpty = isBlank(squad.squadId) || squad.agentIds.length === 0 || squad.agentIds.some(isBlank)
    refuse(isEmpty, 'workflow_squad_agents_required')
  }
}

export function validateStep({ id, objective, maxIterations }: WorkflowStep): void {
  // Exactly 8000 characters still pass, with blanks at the ends counted.
  const isWrong = isBlank(id) || isBlank(objective) || objective.length > MAX_OBJECTIVE_LENGTH
  refuse(isWrong, 'workflow_step_objective_out_of_bounds')
  refuse(!isWhole(maxIterations, 1, 100), 'workflow_step_iterations_out_of_bounds')
}

function isBlank(text: string): boolean {
  return text.trim() === ''
}

function isWhole(value: number, min: number, max = Infinity): boolean {
  // `isInteger` is false for NaN, Infinity and fractions, so Infinity fails even without a
  // maximum.
  return Number.isInteger(value) && value >= min && value <= max
}

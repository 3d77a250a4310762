/*
 * Goes through the edits in order and throws at the first one that breaks a rule, with a message
 * that tells the agent what to write instead. It changes nothing itself.
 */
import type { PlanEdit } from '@loomdesk/ipc/areas/plan'
import type { ModelOption } from '@loomdesk/ipc/areas/provider'
import { listModels } from './selectUltraAgent.ts'

/** Throws for what the session's agent may not write into its plan while others do the tasks. */
export function checkPlanEdits(
  edits: readonly PlanEdit[],
  profiles: readonly string[],
  options: readonly Pick<ModelOption, 'modelId'>[],
): void {
  // `session` stands for the session's own agent and is valid without a profile.
  const valid = ['session', ...profiles]
  for (const { op, id, status, type, agent, eligibleAgents = [], model, ownedPaths } of edits) {
    if (op === 'remove') continue
    if (status === 'in_progress') {
      throw new Error(
        `plan_update: task "${id}" cannot be set to in_progress in Ultradesk. The coordinator marks a task in progress when it assigns an agent; leave it pending.`,
      )
    }
    // Both ways to name agents are checked together, so one message lists all unknown names of the
    // task.
    const unknown = [...eligibleAgents, ...(agent ? [agent] : [])].filter((name) => !valid.includes(name))
    if (unknown.length > 0) {
      const names = unknown.map((name) => `"${name}"`).join(', ')
      throw new Error(
        `plan_update: unknown agent ${names} in task "${id}". Use profile names, not tool names. Valid: ${valid.join(', ')}.`,
      )
    }
    if (model && !options.some(({ modelId }) => modelId === model)) {
      throw new Error(
        `plan_update: model "${model}" in task "${id}" is not an available model id. Available: ${listModels(options)}.`,
      )
    }
    // An empty list passes, as it says that no changes are expected. Updates may leave the field
    // out.
    if (op === 'add' && type === 'task' && ownedPaths === undefined) {
      throw new Error(
        `plan_update: task "${id}" needs ownedPaths in Ultradesk (expected relative paths for changes, or [] if no changes are expected) so the coordinator can launch it.`,
      )
    }
  }
}

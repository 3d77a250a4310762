import type { AgentResult } from '@loomdesk/engine-agents'
import { formatError } from '@loomdesk/engine-shared'
import type { ChosenModel, WantedModel } from './agentModel.ts'
import { type ModelFailures, nameModel, PROFILE_MODEL_FAILURE_LIMIT } from './modelFailures.ts'

type AgentEnd = Pick<AgentResult, 'finishReason' | 'iterations' | 'text'>

interface ProfileJob<End> {
  /** Who works, for the text that says that nobody could. */
  name: string
  task: string
  /** The best first. */
  models: readonly WantedModel[]
  failures: ModelFailures
  /** The run of the agent that hands out the work. A model that keeps failing is left out for the rest of it. */
  runId: string
  choose(model: WantedModel): Promise<ChosenModel>
  /** Tells of each model that takes over, and why. */
  onSwitch(chosen: ChosenModel, from: string, reason: string): void
  /** Goes on in the same conversation. */
  run(chosen: ChosenModel, prompt: string): Promise<End>
  /** Whether another model could do better than the one that has failed. */
  isWorthAnotherModel(): boolean
}

/**
 * Lets an agent work on the first of its models that can. The next one takes over in the same conversation, so that no step is
 * done twice. Answers why none could, where that is so.
 */
export async function runOnModels<End extends AgentEnd>(
  job: ProfileJob<End>,
): Promise<End | { failure: string; last?: End }> {
  const { name, models, failures, runId } = job
  const problems: string[] = []
  let prompt = job.task
  let failed: { model: WantedModel; end: End } | undefined
  for (const model of models) {
    if (failures.isRetired(runId, model)) {
      problems.push(`${nameModel(model)}: skipped, it already failed ${PROFILE_MODEL_FAILURE_LIMIT} times this turn`)
      continue
    }
    let chosen: ChosenModel
    try {
      // Each one is tried only where those before it have failed.
      // oxlint-disable-next-line no-await-in-loop
      chosen = await job.choose(model)
    } catch (error) {
      failures.record(runId, model)
      problems.push(`${nameModel(model)}: ${formatError(error)}`)
      continue
    }
    if (failed) {
      const { text: reason } = failed.end
      job.onSwitch(chosen, nameModel(failed.model), reason)
      prompt = writeRelayNotice(failed.model, model, reason)
    }
    // oxlint-disable-next-line no-await-in-loop
    const end = await job.run(chosen, prompt)
    if (end.finishReason !== 'error' || !job.isWorthAnotherModel()) return end
    failures.record(runId, model)
    problems.push(`${nameModel(model)}: ${end.text}`)
    failed = { model, end }
  }
  const lines = [`Profile "${name}": no model could finish the task.`, ...problems.map((one) => `- ${one}`)]
  return { failure: lines.join('\n'), ...(failed && { last: failed.end }) }
}

function writeRelayNotice(previous: WantedModel, next: WantedModel, reason: string): string {
  return `[Model fallback] The previous model (${nameModel(previous)}) failed: ${reason}
You are now ${nameModel(next)}. Continue the same task from where it was left.
Do not redo steps that already succeeded; check the workspace if unsure.`
}

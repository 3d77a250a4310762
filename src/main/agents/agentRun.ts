import type { SessionConfig, TurnEnd } from '@loomdesk/engine-core'
import { formatError } from '@loomdesk/engine-shared'
import type { ProviderStore } from '../providers/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { buildSystemPrompt, describeFolder, type SessionManager } from '../sessions/index.ts'
import { type ChosenModel, resolveAgentModel, type WantedModel } from './agentModels.ts'
import { type ModelFailures, nameModel, PROFILE_MODEL_FAILURE_LIMIT } from './modelFailures.ts'

/** How an agent has ended, with the number of its steps. */
export interface AgentEnd extends Pick<TurnEnd, 'finishReason' | 'text'> {
  iterations: number
}

interface Needs extends Pick<ServiceBase, 'log'> {
  engine: SessionManager['engine']['engine']
  providers: ProviderStore
  failures: ModelFailures
}

export interface AgentJob {
  /** Where the agent works, and under which id its transcript is kept. */
  sessionId: string
  parent: { sessionId: string; agentId: string }
  /** The run of the parent. */
  runId: string
  parentModel: { providerId: string; modelId: string }
  /** Who works, for the text that says that nobody could. */
  name: string
  task: string
  /** The best first. The others take over where it fails. */
  models: readonly WantedModel[]
  /** Whether a profile names them. One that keeps failing is then left out for the rest of the parent's run. */
  hasProfileModels: boolean
  parentFolder: string
  /** The folders of which the agent has a copy. */
  originals: readonly string[]
  /** What is different for this agent, whatever its model. */
  config: Partial<SessionConfig>
  signal: AbortSignal
  onModel(model: ChosenModel): void
  /** Whether another model could do better than the one that has failed. */
  isWorthAnotherModel(): boolean
}

/**
 * Lets an agent do its work, and answers how it went. A model that takes over goes on in the same conversation, so that no
 * step is done twice.
 */
export async function runAgent({ engine, providers, failures, log }: Needs, job: AgentJob): Promise<AgentEnd> {
  const { sessionId, parent, parentModel, runId, models, hasProfileModels, signal } = job
  const problems: string[] = []
  let prompt = job.task
  let failed: { model: WantedModel; end: AgentEnd } | undefined
  for (const model of models) {
    if (hasProfileModels && failures.isRetired(runId, model)) {
      problems.push(`${nameModel(model)}: skipped, it already failed ${PROFILE_MODEL_FAILURE_LIMIT} times this turn`)
      continue
    }
    let chosen: ChosenModel
    try {
      chosen = resolveAgentModel(providers, parentModel, model)
    } catch (error) {
      if (!hasProfileModels) throw error
      failures.record(runId, model)
      problems.push(`${nameModel(model)}: ${formatError(error)}`)
      continue
    }
    job.onModel(chosen)
    if (failed) {
      const [from, reason] = [nameModel(failed.model), failed.end.text]
      const { providerId, modelId } = chosen
      log.info({ profile: job.name, from, providerId, modelId, reason }, 'delegated agent switched model')
      prompt = writeRelayNotice(failed.model, model, reason)
    }
    const end = await runOn(chosen)
    if (end.finishReason !== 'error' || !hasProfileModels || !job.isWorthAnotherModel()) return end
    failures.record(runId, model)
    problems.push(`${nameModel(model)}: ${end.text}`)
    failed = { model, end }
  }
  const text = [`Profile "${job.name}": no model could finish the task.`, ...problems.map((one) => `- ${one}`)].join(
    '\n',
  )
  return { iterations: failed?.end.iterations ?? 0, finishReason: 'error', text }

  /** A system prompt that names the parent's model or folder would mislead an agent that has others. */
  function describePlace({ modelId, providerId, connection }: ChosenModel): Pick<SessionConfig, 'systemPrompt'> {
    const { originals, parentFolder } = job
    const { cwd = parentFolder, systemPrompt } = job.config
    if (systemPrompt !== undefined) {
      if (originals.length === 0) return { systemPrompt }
      return { systemPrompt: `${systemPrompt}\n\nEnvironment:\n${describeFolder({ cwd, originals })}` }
    }
    if (connection.providerId === undefined && cwd === parentFolder) return {}
    const model = `${modelId} (${providers.requireRecord(providerId).type})`
    return { systemPrompt: buildSystemPrompt({ os: process.platform, cwd, originals, model }) }
  }

  async function runOn(chosen: ChosenModel): Promise<AgentEnd> {
    const config = { ...chosen.connection, ...job.config, ...describePlace(chosen) }
    signal.throwIfAborted()
    await engine.startSubAgent({ sessionId, parent, config })
    try {
      const end = await engine.send({ sessionId, prompt, signal })
      if (!end) throw new Error('Delegated agent finished without a result.')
      return end
    } finally {
      await engine.stop(sessionId)
    }
  }
}

function writeRelayNotice(previous: WantedModel, next: WantedModel, reason: string): string {
  return `[Model fallback] The previous model (${nameModel(previous)}) failed: ${reason}
You are now ${nameModel(next)}. Continue the same task from where it was left.
Do not redo steps that already succeeded; check the workspace if unsure.`
}

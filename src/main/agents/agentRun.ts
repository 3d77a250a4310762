import { type ChosenModel, type ModelFailures, runOnModels, type WantedModel } from '@loomdesk/engine-core/agents'
import type { SessionConfig, TurnEnd } from '@loomdesk/engine-core/host'
import { engineIdForRecord, type ProviderStore } from '../providers/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { buildSystemPrompt, describeFolder, type SessionManager } from '../sessions/index.ts'
import { type ReadyModel, resolveModelOfAccounts } from './agentModels.ts'

/** How an agent has ended, with the number of its steps. */
export interface AgentEnd extends Pick<TurnEnd, 'error' | 'finishReason' | 'text'> {
  iterations: number
}

interface Needs extends Pick<ServiceBase, 'log'> {
  engine: SessionManager['engine']['engine']
  providers: ProviderStore
  readyModel: ReadyModel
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
  /** The part of the agent's configuration that does not depend on its model. */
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
export async function runAgent(needs: Needs, job: AgentJob): Promise<AgentEnd> {
  const { engine, providers, failures, log } = needs
  const { sessionId, parent, parentModel, models, hasProfileModels, signal, task } = job
  const choose = async (model: WantedModel) => {
    const chosen = await resolveModelOfAccounts(needs, parentModel, model, signal)
    job.onModel(chosen)
    return chosen
  }
  if (!hasProfileModels) return runOn(await choose(models[0] ?? {}), task)
  const end = await runOnModels({
    ...job,
    failures,
    choose,
    run: runOn,
    onSwitch({ providerId, modelId }, from, reason) {
      log.info({ profile: job.name, from, providerId, modelId, reason }, 'delegated agent switched model')
    },
  })
  if (!('failure' in end)) return end
  return { iterations: end.last?.iterations ?? 0, finishReason: 'error', text: end.failure }

  /** A system prompt that names the parent's model or folder would mislead an agent that has others. */
  function describePlace({ modelId, providerId, connection }: ChosenModel): Pick<SessionConfig, 'systemPrompt'> {
    const { originals, parentFolder } = job
    const { cwd = parentFolder, systemPrompt } = job.config
    if (systemPrompt !== undefined) {
      if (originals.length === 0) return { systemPrompt }
      return { systemPrompt: `${systemPrompt}\n\nEnvironment:\n${describeFolder({ cwd, originals })}` }
    }
    if (connection.providerId === undefined && cwd === parentFolder) return {}
    const model = `${modelId} (${engineIdForRecord(providers.requireRecord(providerId))})`
    return { systemPrompt: buildSystemPrompt({ os: process.platform, cwd, originals, model }) }
  }

  async function runOn(chosen: ChosenModel, prompt: string): Promise<AgentEnd> {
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

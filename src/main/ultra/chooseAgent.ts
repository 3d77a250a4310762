/*
 * Turns the agent names of a task into candidates, one for each account that can serve them, and
 * lets `selectUltraAgent` pick. Accounts that fail a check are dropped with their reason, which is
 * shown only when no candidate is left. The effort is fitted to the model after the choice.
 */
import { formatError, resolvePricingAt } from '@loomdesk/engine-shared'
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import { findNearestEffort } from '../../shared/effortScale.ts'
import type { ConfiguredAgent } from '../profiles/index.ts'
import { costApplies, type ProviderStore } from '../providers/index.ts'
import type { SessionRecord } from '../sessions/index.ts'
import { resolveUltraAccounts, selectUltraAgent, type UltraCandidate } from './selectUltraAgent.ts'

interface Needs {
  providers: Pick<
    ProviderStore,
    'describeModel' | 'getServiceId' | 'listModelOptions' | 'requireRecord' | 'resolveModelReasoning'
  >
  profiles: readonly ConfiguredAgent[]
  now: number
}

/** Finds who does a task, and on which account, of all that are able to. */
export function chooseAgent(
  session: SessionRecord,
  item: PlanItem,
  { providers, profiles, now }: Needs,
): UltraCandidate {
  const options = providers.listModelOptions()
  // A list of eligible agents outweighs the single `agent`. Without either, the session's own
  // agent does the task.
  const names = item.eligibleAgents?.length ? item.eligibleAgents : [item.agent ?? 'session']
  const discarded: string[] = []
  const candidates = names.flatMap((name): UltraCandidate[] => {
    const profile = profiles.find((one) => one.name === name)
    // An unknown name fails the whole choice, even if other names could do the task.
    if (!profile && name !== 'session') {
      const valid = ['session', ...profiles.map((one) => one.name)].join(', ')
      throw new Error(`Unknown capable agent "${name}". Use profile names: ${valid}.`)
    }
    const [first] = profile?.models ?? []
    // Only the first model of a profile counts. Without one, the session's provider and model are
    // used.
    const { providerId = session.providerId, modelId = session.modelId } = first ?? {}
    return resolveUltraAccounts(name, item.model, { providerId, modelId }, options).flatMap((account) => {
      try {
        // Called for its error alone, which drops this account and leaves the others.
        providers.requireRecord(account.providerId)
        const model = providers.describeModel(account)?.[account.modelId]
        const { tokens = 0, durationMs = 0 } =
          session.ultraPerformance?.[`${account.providerId}/${account.modelId}`] ?? {}
        // The task's effort comes first, then that of the profile's first model, or of the profile
        // if it lists no model. The speed is left out without a measured time; 3000 tokens in
        // 60,000 ms give 50 a second.
        return {
          name,
          ...account,
          effort: item.effort ?? (first ? first.reasoningEffort : profile?.reasoningEffort),
          pricing: model?.pricing && resolvePricingAt(model.pricing, model.pricingWindows ?? [], new Date(now)).pricing,
          billable: costApplies(providers.getServiceId(account.providerId)),
          ...(durationMs > 0 && { tokensPerSecond: (tokens * 1000) / durationMs }),
        }
      } catch (error) {
        discarded.push(`${name} (${account.providerId}/${account.modelId}): ${formatError(error)}`)
        return []
      }
    })
  })
  if (candidates.length === 0 && discarded.length > 0) {
    throw new Error(`No capable agent can work on this task. ${discarded.join('; ')}`)
  }
  const chosen = selectUltraAgent(candidates, session.raridAzevu === true)
  const levels = providers.resolveModelReasoning(chosen.providerId, chosen.modelId)?.effortLevels ?? []
  // Levels differ between models, so the nearest one can be found only now. An unset effort stays
  // unset.
  return { ...chosen, effort: chosen.effort && findNearestEffort(chosen.effort, levels) }
}

import { lastModel, type ModelOption, primaryAgent, type ReasoningSupport } from '@loomdesk/ipc/areas/provider'
import { type EffortSelection, effortPreference } from '@loomdesk/ipc/areas/session'
import { clampSelection } from '../../shared/effortScale.ts'
import { engineIdForRecord, type ProviderStore } from '../providers/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { ModelUse, TurnLog } from './turnLog.ts'

interface Needs extends Pick<ServiceBase, 'config'> {
  providers: Pick<ProviderStore, 'listModelOptions' | 'listProviders'>
  turnLog: Pick<TurnLog, 'readModelUses'>
}

type Use = Pick<ModelUse, 'turns' | 'lastUsedAt'>

/** Knows with which model and effort a new session starts. */
export class ModelChoice {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /**
   * The model that the person fixed, else the one that the given sessions used most or last, else the one last chosen by
   * hand. Nothing when none of them is offered.
   */
  getPreferredModel(sessions: readonly { id: string }[]): ModelOption | undefined {
    const { config, providers } = this.#needs
    const options = providers.listModelOptions()
    const selection = config.get(primaryAgent)
    const preferred =
      selection.mode === 'fixed'
        ? findOption(options, selection)
        : findMostUsed(this.#countUses(options, sessions), selection.mode === 'most_recent')
    return preferred ?? findOption(options, config.get(lastModel))
  }

  /** The effort last chosen with a provider, fitted to what a model offers. Nothing means that the model decides. */
  getEffort(providerId: string, support: ReasoningSupport | undefined): EffortSelection | undefined {
    const preferences = this.#needs.config.get(effortPreference)
    const selection = Object.hasOwn(preferences, providerId) ? preferences[providerId] : undefined
    return selection && support && clampSelection(selection, support)
  }

  /** Remembers the effort for the next session with the provider. */
  async rememberEffort(providerId: string, selection: EffortSelection): Promise<void> {
    await this.#needs.config.change(effortPreference, (preferences) => ({ ...preferences, [providerId]: selection }))
  }

  /** Counts how often and when each model was used. Unused models are absent. */
  #countUses(options: readonly ModelOption[], sessions: readonly { id: string }[]): Map<ModelOption, Use> {
    const { providers, turnLog } = this.#needs
    const engineIds = new Map(providers.listProviders().map((record) => [record.id, engineIdForRecord(record)]))
    const optionsOfModel = Map.groupBy(options, ({ modelId }) => modelId)
    const hasServed = ({ providerId }: ModelOption, { account, provider }: ModelUse) =>
      account ? account === providerId : provider === engineIds.get(providerId)

    const uses = new Map<ModelOption, Use>()
    for (const use of sessions.flatMap(({ id }) => turnLog.readModelUses(id))) {
      const [option, another] = (optionsOfModel.get(use.model) ?? []).filter((candidate) => hasServed(candidate, use))
      // Between two accounts of one service nobody can tell.
      if (!option || another) continue
      const { turns, lastUsedAt } = uses.get(option) ?? { turns: 0, lastUsedAt: 0 }
      uses.set(option, { turns: turns + use.turns, lastUsedAt: Math.max(lastUsedAt, use.lastUsedAt) })
    }
    return uses
  }
}

function findOption(
  options: readonly ModelOption[],
  wanted: Pick<ModelOption, 'providerId' | 'modelId'> | undefined,
): ModelOption | undefined {
  return options.find(({ providerId, modelId }) => providerId === wanted?.providerId && modelId === wanted.modelId)
}

function findMostUsed(uses: ReadonlyMap<ModelOption, Use>, byTime: boolean): ModelOption | undefined {
  const ranked = [...uses].toSorted(([, a], [, b]) => {
    const [more, later] = [b.turns - a.turns, b.lastUsedAt - a.lastUsedAt]
    return byTime ? later : more || later
  })
  return ranked[0]?.[0]
}

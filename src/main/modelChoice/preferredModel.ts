/*
 * Chooses an offered model from the stored selection, the logged turns and the last choice by
 * hand. A fixed pair is looked up directly; otherwise each use is credited to the one option that
 * can have served it, and the options are ranked. Whatever the way, the result is an element of
 * the list of offered options, so a model that is gone is never returned. Nothing is kept between
 * calls.
 */
import { SESSION_MODEL_PREFERENCE_KEY } from '@loomdesk/ipc'
import type { ModelOption } from '@loomdesk/ipc/areas/provider'
import { z } from 'zod'
import { getConfig } from '../platform/index.ts'
import type { ProviderStore } from '../providers/index.ts'
import { type ModelUse, readModelUses } from '../turns/index.ts'

const PRIMARY_MODEL_KEY = 'models.primaryAgent'

/**
 * Empty ids are refused: in a fixed selection that leads to an error, in the last choice it counts
 * as no choice.
 */
const ModelPair = z.object({ providerId: z.string().min(1), modelId: z.string().min(1) })
const PrimaryModelSelection = z.discriminatedUnion('mode', [
  ModelPair.extend({ mode: z.literal('fixed') }),
  // "last_used" is what "most_used" was called.
  z.object({ mode: z.enum(['most_used', 'most_recent', 'last_used']) }),
])

type Providers = Pick<ProviderStore, 'listModelOptions' | 'listProviders'>
type Use = Pick<ModelUse, 'turns' | 'lastUsedAt'>

/**
 * The model with which a new session starts: the one that the person fixed, else the one that the given sessions used
 * most or last, else the one last chosen by hand. Nothing when none of them is offered.
 */
export function getPreferredModel(providers: Providers, sessions: readonly { id: string }[]): ModelOption | undefined {
  // Read once, because the options themselves are the keys of the map of uses, and a map compares
  // objects by identity.
  const options = providers.listModelOptions()
  const selection = readSelection()
  const preferred =
    selection.mode === 'fixed'
      ? findOption(options, selection)
      : findMostUsed(countUses(options, sessions, providers), selection.mode === 'most_recent')
  return preferred ?? findOption(options, ModelPair.safeParse(getConfig(SESSION_MODEL_PREFERENCE_KEY)).data)
}

function readSelection(): z.infer<typeof PrimaryModelSelection> {
  // Only an absent value means "most_used". A damaged one throws instead of quietly choosing
  // another model.
  const selection = PrimaryModelSelection.safeParse(getConfig(PRIMARY_MODEL_KEY) ?? { mode: 'most_used' })
  if (selection.success) return selection.data
  throw new Error(`Invalid ${PRIMARY_MODEL_KEY} configuration; choose the main agent again in Profiles.`)
}

function findOption(options: readonly ModelOption[], pair: z.infer<typeof ModelPair> | undefined) {
  // Without a pair the first comparison is already false, so `pair.modelId` is not reached.
  return options.find(({ providerId, modelId }) => providerId === pair?.providerId && modelId === pair.modelId)
}

function findMostUsed(uses: ReadonlyMap<ModelOption, Use>, byTime: boolean): ModelOption | undefined {
  const ranked = [...uses].toSorted(([, a], [, b]) => {
    // With 2 turns at time 1 against 1 turn at time 6, `more` puts the first ahead and `later` the
    // second. Time also settles equal numbers of turns, but turns do not settle equal times.
    const [more, later] = [b.turns - a.turns, b.lastUsedAt - a.lastUsedAt]
    return byTime ? later : more || later
  })
  return ranked[0]?.[0]
}

/** Without the models that were never used. */
function countUses(
  options: readonly ModelOption[],
  sessions: readonly { id: string }[],
  providers: Providers,
): Map<ModelOption, Use> {
  const engineIds = new Map(providers.listProviders().map(({ id, type }) => [id, type as string]))
  const optionsOfModel = Map.groupBy(options, ({ modelId }) => modelId)
  // A named account decides alone, even if it is no longer there. Only without one does the type
  // of the provider count.
  const hasServed = ({ providerId }: ModelOption, { account, provider }: ModelUse) =>
    account ? account === providerId : provider === engineIds.get(providerId)

  const uses = new Map<ModelOption, Use>()
  for (const use of sessions.flatMap(({ id }) => readModelUses(id))) {
    // Two candidates are enough to see that a use is ambiguous. A model that nobody offers any
    // more gives none.
    const [option, another] = (optionsOfModel.get(use.model) ?? []).filter((candidate) => hasServed(candidate, use))
    // Between two accounts of one service nobody can tell.
    if (!option || another) continue
    const { turns, lastUsedAt } = uses.get(option) ?? { turns: 0, lastUsedAt: 0 }
    // Several sessions may have used the same option: 2 turns until time 1 and 3 until time 9
    // become 5 until 9.
    uses.set(option, { turns: turns + use.turns, lastUsedAt: Math.max(lastUsedAt, use.lastUsedAt) })
  }
  return uses
}
